#include "transfer/outflow.h"

#include <algorithm>

namespace qz::transfer {

namespace {

constexpr std::size_t block_size = 819'200, read_ahead = 2 * block_size;  // a fast road takes half a block each step
constexpr std::size_t pieces_a_step = 512;
constexpr std::uint64_t most_unconfirmed = 4 << 20;  // the receiver keeps 8 MiB of what comes behind a gap

}  // namespace

Outflow::Outflow(const Worker& worker, const Source& source, std::size_t piece_size, std::uint64_t from)
    : worker_(worker),
      read_(source.read),
      size_(source.size),
      piece_size_(piece_size),
      read_until_(from),
      confirmed_(from),
      sent_(from),
      flow_(most_unconfirmed / piece_size) {}

void Outflow::on_confirmed(std::uint64_t bytes, Instant now) {
    if (bytes > sent_ || (bytes % piece_size_ && bytes != size_)) return;  // pieces arrive whole
    if (bytes == confirmed_ && !numbers_.empty()) {
        flow_.arrived_unnamed();
        if (!tells_ahead_) flow_.missing(numbers_.front(), now);
    }
    if (bytes <= confirmed_) return;
    came({{confirmed_, bytes}}, now, !tells_ahead_);
    numbers_.erase(numbers_.begin(), numbers_.begin() + std::ptrdiff_t(pieces(bytes - confirmed_)));
    confirmed_ = bytes;
    while (!blocks_.empty() && blocks_.begin()->first + blocks_.begin()->second.size() <= confirmed_)
        blocks_.erase(blocks_.begin());
}

void Outflow::on_ahead(const std::vector<proto::Part>& parts, Instant now) {
    tells_ahead_ = true;
    came(parts, now, false);
}

void Outflow::came(const std::vector<proto::Part>& parts, Instant now, bool fill_gap) {
    std::vector<Numbers> numbers;
    auto offset = confirmed_;  // looks at each piece once, whatever the peer says
    for (const auto& [from, to] : parts)
        for (offset = std::max(from, offset); offset < std::min(to, sent_); offset += piece_size_)
            if (const auto number = std::exchange(numbers_[(offset - confirmed_) / piece_size_], 0))
                numbers.push_back({number, number});
    flow_.arrived(numbers, now, fill_gap);
}

// Where the next piece begins that has to be sent again.
std::optional<std::uint64_t> Outflow::next_lost() {
    while (const auto lost = flow_.next_lost()) {
        const auto offset = lost->seq * std::uint64_t(piece_size_);
        if (offset >= confirmed_ && numbers_[(offset - confirmed_) / piece_size_]) return offset;
    }
    return {};
}

bool Outflow::send_piece(std::uint64_t offset, const Send& send, Instant now) {
    const auto& [start, block] = *std::prev(blocks_.upper_bound(offset));
    const auto rest = ByteView(block).subspan(offset - start);
    const auto data = rest.first(std::min(rest.size(), piece_size_));
    if (!send(offset, data)) return false;
    const bool again = offset < sent_;
    const auto number = flow_.sent(piece(offset), now, again);
    if (again) {
        numbers_[(offset - confirmed_) / piece_size_] = number;
    } else {
        numbers_.push_back(number);
        sent_ += data.size();
    }
    return true;
}

Result<> Outflow::step(std::size_t room, const Send& send, Instant now) {
    const auto since = std::min<Clock::duration>(now - std::exchange(stepped_, now), 20ms);
    if (now - ticked_ >= 40ms) flow_.tick(true, ticked_ = now);
    for (room = std::min({room, pieces_a_step, flow_.room(), flow_.share(since)}); room; --room) {
        if (const auto lost = next_lost()) {
            if (send_piece(*lost, send, now)) continue;
            flow_.send_again(piece(*lost));
            break;
        }
        if (sent_ == read_until_ || sent_ - confirmed_ >= most_unconfirmed || !send_piece(sent_, send, now)) break;
    }
    return read_on();
}

Result<> Outflow::read_on() {
    if (reading_.ready()) {
        auto block = reading_.take();
        if (!block) return fail(block.error());
        const auto start = read_until_;
        read_until_ += block->size();
        blocks_.emplace(start, std::move(*block));
    }
    if (reading_ || read_until_ == size_ || read_until_ - sent_ > read_ahead) return {};
    const auto block = block_size - block_size % piece_size_;
    reading_ = {worker_,
                [read = read_, from = read_until_,
                 size = std::min<std::uint64_t>(size_ - read_until_, block)](const Stop&) -> Result<Bytes> {
                    auto block = read(from, size);
                    if (block && block->size() < size) return fail("размер исходника изменился");
                    return block;
                }};
    return {};
}

}  // namespace qz::transfer
