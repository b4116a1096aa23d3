// Sends the content of a file to a receiver that confirms how much has come without a gap, and tells what has come
// behind one unless it is an older one.
//
// It takes what the road has left: as much is under way as fills it and hardly delays others, such as the session's
// pictures and input (base/flow.h).
#pragma once
#include <deque>
#include <functional>
#include <map>

#include "base/clock.h"
#include "base/flow.h"
#include "transfer/source.h"
#include "transfer/work.h"

namespace qz::transfer {

class Outflow {
public:
    // `from`: so much has arrived already.
    Outflow(const Worker& worker, const Source& source, std::size_t piece_size, std::uint64_t from = 0);

    void on_confirmed(std::uint64_t bytes, Instant now);
    // Behind the first gap.
    void on_ahead(const std::vector<proto::Part>& parts, Instant now);

    using Send = std::function<bool(std::uint64_t offset, ByteView piece)>;  // false: not sent
    // The next pieces, at most `room`; to be called every 3 ms. Fails when the file can't be read.
    Result<> step(std::size_t room, const Send& send, Instant now);

    std::uint64_t confirmed() const { return confirmed_; }
    std::uint64_t sent() const { return sent_; }
    bool done() const { return confirmed_ == size_; }
    // The road has all that was read.
    bool waits_for_disk() const { return reading_ && !reading_.ready() && sent_ == read_until_; }

private:
    Flow::Piece piece(std::uint64_t offset) const { return {0, std::uint32_t(offset / piece_size_)}; }
    std::uint64_t pieces(std::uint64_t bytes) const { return (bytes + piece_size_ - 1) / piece_size_; }
    void came(const std::vector<proto::Part>& parts, Instant now, bool fill_gap);
    std::optional<std::uint64_t> next_lost();
    bool send_piece(std::uint64_t offset, const Send& send, Instant now);
    Result<> read_on();

    Worker worker_;
    Reader read_;
    std::uint64_t size_;
    std::size_t piece_size_;

    std::map<std::uint64_t, Bytes> blocks_;  // read and not confirmed
    std::uint64_t read_until_;
    Pending<Result<Bytes>> reading_;

    std::uint64_t confirmed_, sent_;
    std::deque<std::uint64_t> numbers_;  // in the flow, of each piece between these; 0: it has come
    Flow flow_;
    bool tells_ahead_ = false;  // the receiver does
    Instant stepped_, ticked_;
};

}  // namespace qz::transfer
