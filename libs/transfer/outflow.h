// Sends the content of a file to a receiver that confirms how much has come without a gap, and tells what has come
// behind one unless it is an older one.
//
// It takes what the road has left: as much is under way as fills it and makes others, such as the session's pictures
// and input, wait hardly longer. A lost piece is sent again as soon as the confirmations show the gap.
#pragma once
#include <deque>
#include <functional>
#include <map>

#include "base/clock.h"
#include "base/road_window.h"
#include "transfer/source.h"
#include "transfer/work.h"

namespace qz::transfer {

class Outflow {
public:
    // `from`: so much has arrived already.
    Outflow(const Worker& worker, const Source& source, std::size_t piece_size, Instant now, std::uint64_t from = 0);

    void on_confirmed(std::uint64_t bytes, Instant now);
    // Behind the first gap.
    void on_ahead(const std::vector<proto::Part>& parts);

    using Send = std::function<bool(std::uint64_t offset, ByteView piece)>;  // false: not sent
    // The next pieces, at most `room`; to be called every 3 ms. Fails when the file can't be read.
    Result<> step(std::size_t room, const Send& send, Instant now);

    std::uint64_t confirmed() const { return confirmed_; }
    std::uint64_t sent() const { return sent_; }
    bool done() const { return confirmed_ == size_; }
    // The road has all that was read.
    bool waits_for_disk() const { return reading_ && !reading_.ready() && next_ == read_until_; }

private:
    struct Piece {  // on its way
        std::uint64_t end;
        Instant sent;
        std::size_t together;  // pieces that were on their way then
        bool again;
    };

    std::size_t newest(std::uint64_t bytes, bool or_again) const;
    void settle(std::uint64_t bytes, Instant now);
    void begin_anew(Instant now);
    std::size_t gap(Instant now);
    std::optional<std::uint64_t> next_missing();
    Result<> read_on();
    bool send_piece(std::uint64_t offset, const Send& send, Instant now);

    Worker worker_;
    Reader read_;
    std::uint64_t size_;
    std::size_t piece_size_;

    std::map<std::uint64_t, Bytes> blocks_;  // read and not confirmed
    std::uint64_t read_until_;
    Pending<Result<Bytes>> reading_;

    std::uint64_t confirmed_, next_, sent_;
    std::deque<Piece> under_way_;
    std::deque<std::uint64_t> then_;  // of each piece from confirmed_ to next_: sent_ when it last left

    // Gaps
    unsigned stuck_ = 0;                             // confirmations of nothing new
    std::uint64_t again_until_ = 0, sent_then_ = 0;  // what was last sent again, and how far all had been sent then
    std::size_t again_ = 2;                          // pieces that are sent again at once
    Instant moved_;                                  // when something was last confirmed or sent again
    Instant heard_;                                  // when any confirmation came

    bool tells_ahead_ = false;         // the receiver does
    std::deque<proto::Part> missing_;  // as it last told; what has been looked at since is gone
    std::uint64_t came_until_ = 0;     // the end of what had come then

    RoadWindow window_;
    Clock::duration shortest_ = 1h;  // time there and back that was ever seen
    Instant stepped_;
};

}  // namespace qz::transfer
