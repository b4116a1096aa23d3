#include "transfer/clipboard/text_out.h"

#include "proto/sha256.h"

namespace qz::clip {
namespace {

using namespace proto::clip_text;

constexpr auto again_after = 400ms;  // without an answer
constexpr int most_starts = 5;       // then the peer is taken for an older one
constexpr std::size_t at_once = 24;

}  // namespace

ClipText2Out::ClipText2Out(std::uint32_t id, std::shared_ptr<const std::string> text)
    : id_(id),
      text_(std::move(text)),
      sha256_(proto::sha256(as_bytes(*text_))),
      sent_((text_->size() + piece_size - 1) / piece_size),
      received_((sent_.size() + 7) / 8) {}

bool ClipText2Out::has(std::size_t piece) const { return received_[piece / 8] >> piece % 8 & 1; }

ClipText2Out::State ClipText2Out::step(std::size_t room, const std::function<bool(ByteView)>& send) {
    const auto now = Clock::now();
    if (!answered_) {
        if (elapsed(started_, now) < again_after || !room) return State::going;
        if (starts_ == most_starts) return State::unanswered;
        ++starts_;
        started_ = now;
        send(proto::clip_text2_frame(Start{id_, std::uint32_t(text_->size()), sha256_}));
        return State::going;
    }
    room = std::min(room, at_once);
    bool whole = true;
    for (std::size_t i = 0, first = next_; i < sent_.size(); ++i) {
        const auto piece = (first + i) % sent_.size();
        if (has(piece)) continue;
        whole = false;
        if (!room) break;
        if (elapsed(sent_[piece], now) < again_after) continue;
        const auto data = as_bytes(*text_).subspan(piece * piece_size);
        const auto part = data.first(std::min(piece_size, data.size()));
        send(proto::clip_text2_frame(Piece{id_, std::uint16_t(piece), {part.begin(), part.end()}}));
        sent_[piece] = now;
        next_ = piece + 1;
        --room;
    }
    return whole ? State::done : State::going;
}

void ClipText2Out::take(const Received& answer) {
    if (answer.id != id_ || answer.bitmap.size() != received_.size()) return;
    received_ = answer.bitmap;
    answered_ = true;
}

}  // namespace qz::clip
