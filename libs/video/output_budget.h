// The automatic mode sends no more bytes than its bit rate earns. This decides, for each picture, whether to encode it
// now and at which size, and for each access unit whether it may go out. Times are the pictures' capture times.
#pragma once
#include <cstdint>
#include <deque>
#include <optional>

#include "base/clock.h"
#include "pixels/size.h"

namespace qz::picture {

class OutputBudget {
public:
    OutputBudget(Instant now, std::uint32_t bitrate);

    // The size to encode a picture at; nothing when it is to be skipped. `frame` is the feed's frame interval.
    std::optional<Size> admit_picture(Size picture, Instant now, std::uint32_t bitrate,
                                      std::chrono::milliseconds frame);

    enum class Verdict {
        sent,
        held,      // it does not go out; the encoder has to start anew, when there is room again
        smaller,   // the same, and it never will: encode the picture again, at size()
        hopeless,  // not even the smallest picture fits
    };
    Verdict admit_unit(Size picture, Size encoded, std::size_t bytes, bool key);

    Size size(Size picture) const;  // as reduced now
    std::optional<Size> raster() const { return raster_; }
    bool holding() const { return holding_; }

    // Bytes that may go out now.
    std::uint64_t available(Instant now, std::uint32_t bitrate);

private:
    using Credit = unsigned __int128;  // bits x nanoseconds
    struct Sent {
        Instant time;
        std::uint64_t bytes;
        Credit earned;  // up to then
    };

    std::uint64_t capacity() const { return bitrate_ / 8 + bitrate_ / 16; }  // a second and a half

    std::deque<Sent> history_;  // of the last 6 s
    Instant refilled_, last_;
    std::uint32_t bitrate_;
    std::uint64_t level_;
    std::uint64_t remainder_ = 0;
    Credit earned_ = 0;
    std::uint64_t last_size_ = 0;  // of what went out last; the capacity after a refusal
    std::uint64_t generated_ = 0, admitted_ = 0;
    std::optional<Instant> last_admitted_, reduced_since_;
    std::optional<Size> raster_;
    bool holding_ = false;  // something was refused
};

}  // namespace qz::picture
