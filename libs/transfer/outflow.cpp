#include "transfer/outflow.h"

#include <algorithm>

namespace qz::transfer {

namespace {

constexpr std::size_t block_size = 819'200, read_ahead = 2 * block_size;  // a fast road takes half a block each step
constexpr std::size_t pieces_a_step = 512;
constexpr std::size_t pieces_again = 64;             // at once
constexpr std::uint64_t most_unconfirmed = 4 << 20;  // the receiver keeps 8 MiB of what comes behind a gap
constexpr Clock::duration longest_road = 1s;         // what seems to take longer is a mistaken measurement
constexpr auto long_silence = 500ms;
constexpr unsigned signs_of_loss = 3;

}  // namespace

Outflow::Outflow(const Worker& worker, const Source& source, std::size_t piece_size, Instant now, std::uint64_t from)
    : worker_(worker),
      read_(source.read),
      size_(source.size),
      piece_size_(piece_size),
      read_until_(from),
      confirmed_(from),
      next_(from),
      sent_(from),
      moved_(now),
      heard_(now),
      window_(most_unconfirmed / piece_size),
      stepped_(now) {}

void Outflow::on_confirmed(std::uint64_t bytes, Instant now) {
    if (bytes > sent_ || (bytes % piece_size_ && bytes != size_)) return;  // pieces arrive whole
    heard_ = now;
    if (bytes <= confirmed_) {
        window_.arrived(1);
        if (!under_way_.empty()) under_way_.pop_front();
        stuck_ += bytes == confirmed_;
        return;
    }
    const auto pieces = std::min<std::uint64_t>((bytes - confirmed_ + piece_size_ - 1) / piece_size_, then_.size());
    window_.arrived(confirmed_ < sent_then_ ? 1 : pieces);  // what lay behind a gap was counted when it came
    settle(bytes, now);
    then_.erase(then_.begin(), then_.begin() + std::ptrdiff_t(pieces));
    confirmed_ = bytes;
    next_ = std::max(next_, confirmed_);
    stuck_ = 0;
    moved_ = now;
    if (confirmed_ == next_) under_way_.clear();  // only repetitions, which may be lost: nobody waits for them
    while (!blocks_.empty() && blocks_.begin()->first + blocks_.begin()->second.size() <= confirmed_)
        blocks_.erase(blocks_.begin());
}

void Outflow::on_ahead(const std::vector<proto::Part>& parts) {
    tells_ahead_ = true;
    missing_.clear();
    auto end = confirmed_;
    for (const auto& [from, to] : parts) {
        if (from > end) missing_.push_back({end, from});
        end = std::max(end, to);
    }
    came_until_ = std::min(end, sent_);
}

// The first piece that has not come, though something that was sent later has.
std::optional<std::uint64_t> Outflow::next_missing() {
    for (; !missing_.empty(); missing_.pop_front()) {
        auto& [from, to] = missing_.front();
        for (from = std::max(from, confirmed_); from < to; from += piece_size_) {
            const auto piece = (from - confirmed_) / piece_size_;
            if (piece >= then_.size()) break;
            if (then_[piece] < came_until_) return confirmed_ + piece * piece_size_;
        }
    }
    return {};
}

// The place behind the newest piece under way that is confirmed only now; 0 when there is none.
std::size_t Outflow::newest(std::uint64_t bytes, bool or_again) const {
    const bool in_order = confirmed_ >= sent_then_;
    std::size_t place = 0;
    for (std::size_t i = 0; i < under_way_.size(); ++i) {
        const auto& piece = under_way_[i];
        if (piece.end > bytes && in_order) break;
        if (piece.end > confirmed_ && piece.end <= bytes && (or_again || !piece.again)) place = i + 1;
    }
    return place;
}

// That piece has just arrived: what was sent before it has arrived, too, or is lost.
void Outflow::settle(std::uint64_t bytes, Instant now) {
    auto settled = newest(bytes, true);
    if (settled && under_way_[settled - 1].again && now - under_way_[settled - 1].sent < shortest_) {
        // Too soon to be its answer: nothing was lost, the first one was only late.
        sent_then_ = 0;
        settled = newest(bytes, false);
    }
    if (!settled) return;
    const auto& piece = under_way_[settled - 1];
    const auto left = std::max(piece.sent, now - longest_road);
    shortest_ = std::min(shortest_, now - left);
    if (!tells_ahead_) window_.lost(settled - 1);  // or only their confirmations
    window_.measured(left, piece.together, now);
    under_way_.erase(under_way_.begin(), under_way_.begin() + std::ptrdiff_t(settled));
}

// After the road was gone: it may be another one, and all that was on its way is lost.
void Outflow::begin_anew(Instant now) {
    window_.begin_anew();
    shortest_ = std::min(shortest_, window_.last());
    next_ = confirmed_;
    under_way_.clear();
    then_.clear();
    missing_.clear();
    again_until_ = sent_then_ = 0;
    moved_ = now;
}

// How many pieces have to be sent again now, from the first unconfirmed one on.
std::size_t Outflow::gap(Instant now) {
    if (confirmed_ == next_) return 0;
    const auto last = window_.last();
    // What had been sent before the last repetition came would be here now.
    const bool next_gap = !tells_ahead_ && confirmed_ < sent_then_ && confirmed_ >= again_until_;
    const bool first_gap = !tells_ahead_ && confirmed_ >= sent_then_ && stuck_ >= signs_of_loss;
    if (next_gap) {
        const bool dense = confirmed_ - again_until_ < 2 * again_ * piece_size_;
        again_ = dense ? std::min(again_ * 2, pieces_again) : std::max<std::size_t>(again_ / 2, 2);
    } else if (first_gap) {
        again_ = 2;
    } else if (now - moved_ < last + last / 4 + 20ms) {
        return 0;
    } else if (now - heard_ >= long_silence) {
        begin_anew(now);
        return 0;
    } else if (now - heard_ >= last) {
        under_way_.clear();  // the road was silent for so long that all of it is lost,
        shortest_ = 1h;      // or has become longer: then what is sent again now seems to be answered at once
    }
    if (next_ == size_) again_ = pieces_again;  // the road has nothing better to do
    const auto pieces = std::min<std::uint64_t>(again_, (next_ - confirmed_ + piece_size_ - 1) / piece_size_);
    again_until_ = std::min(confirmed_ + pieces * piece_size_, next_);
    sent_then_ = next_;
    stuck_ = 0;
    moved_ = now;
    return pieces;
}

bool Outflow::send_piece(std::uint64_t offset, const Send& send, Instant now) {
    const auto& [start, block] = *std::prev(blocks_.upper_bound(offset));
    const auto rest = ByteView(block).subspan(offset - start);
    const auto piece = rest.first(std::min(rest.size(), piece_size_));
    if (!send(offset, piece)) return false;
    if (confirmed_ == next_) moved_ = now;
    under_way_.push_back({offset + piece.size(), now, under_way_.size() + 1, offset < sent_});
    next_ = std::max(next_, offset + piece.size());
    sent_ = std::max(sent_, next_);
    const auto place = (offset - confirmed_) / piece_size_;
    then_.resize(std::max(then_.size(), place + 1));
    then_[place] = sent_;
    return true;
}

Result<> Outflow::step(std::size_t room, const Send& send, Instant now) {
    const auto since = std::min<Clock::duration>(now - std::exchange(stepped_, now), 20ms);
    room = std::min(room, pieces_a_step);
    if (room) {
        const auto first = confirmed_;
        for (std::size_t i = 0, pieces = std::min(gap(now), room); i < pieces; ++i, --room)
            if (!send_piece(first + i * piece_size_, send, now)) return {};
    }
    // Not all at once, even when there is much room.
    const auto window = window_.size();
    const auto share = 2 + 2 * window * std::size_t(since.count()) /
                               std::size_t(std::max<Clock::duration>(window_.last(), 1ms).count());
    for (room = std::min(room, share); room && under_way_.size() < window; --room) {
        if (const auto missing = next_missing()) {
            if (!send_piece(*missing, send, now)) break;
            sent_then_ = next_;
            moved_ = now;
            window_.lost(1);
        } else if (next_ == read_until_ || next_ - confirmed_ >= most_unconfirmed || !send_piece(next_, send, now)) {
            break;
        }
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
    if (reading_ || read_until_ == size_ || read_until_ - next_ > read_ahead) return {};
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
