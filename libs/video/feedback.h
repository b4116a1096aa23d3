// The quality controller of one seat. The side that sends video probes the viewer; each answer says how many bytes
// arrived. From that it learns what the road carries, moves the bit rate and paces the video.
// It belongs to the loop thread, like the seat.
#pragma once
#include <cstdint>
#include <optional>

#include "base/clock.h"
#include "video/auto_quality.h"

namespace qz::auto_quality {

struct Reply {
    std::uint64_t probe = 0, received = 0;
};

class Feedback {
public:
    explicit Feedback(Instant now);

    // Counted by whoever sends or receives the video.
    std::uint64_t received = 0;     // viewer: video bytes that arrived
    std::uint64_t offered = 0;      // sender: video bytes sent
    std::uint64_t offered_key = 0;  // sender: those of key frames
    std::uint32_t queue_ms = 0;     // sender: longest wait of the video writer since the last answer
    // The feed's load, copied in before acknowledge.
    bool slow_capture = false;
    bool overloaded = false;

    // Sender, automatic mode. The number of a probe to send, when one is due.
    std::optional<std::uint64_t> tick(Instant now);
    // Sender, automatic mode: the viewer's answer.
    std::optional<Change> acknowledge(const Reply& reply, Instant now);
    // Viewer: the answer to a probe, unless it comes too soon after the last one.
    std::optional<Reply> response(std::uint64_t probe, Instant now);

    void set_mode(std::uint8_t mode, Instant now);  // 0 automatic, 1 to 3 fixed; others count as 0
    std::uint8_t mode() const;
    // For a seat that receives no video now: forgets probes under way, so that silence is not held against it.
    void rest(Instant now);

    const Applied& applied() const;
    std::optional<std::uint64_t> capacity() const;
    std::uint32_t video_pace() const;  // bit/s for the video writer
};

}  // namespace qz::auto_quality
