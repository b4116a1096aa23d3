#include "transfer/clipboard/text_out.h"

#include "proto/sha256.h"

namespace qz::clip {
namespace {

using namespace proto::clip_text;

constexpr auto again_after = 400ms;  // without an answer
constexpr int enough_starts = 5;     // then the peer is taken for an older one
constexpr std::size_t at_once = 24;

}  // namespace

ClipText2Out::ClipText2Out(std::uint32_t id, std::shared_ptr<const std::string> text)
    : id_(id),
      text_(std::move(text)),
      sha256_(proto::sha256(as_bytes(*text_))),
      count_((text_->size() + piece_size - 1) / piece_size),
      pieces_(count_) {}

ClipText2Out::State ClipText2Out::step(std::size_t room, Instant heard, const std::function<bool(ByteView)>& send) {
    const auto now = Clock::now();
    if (!answered_) {
        if (elapsed(started_, now) < again_after || !room) return State::going;
        // While nothing at all comes from the peer, that says nothing about it.
        if (starts_ >= enough_starts && heard_ >= asked_ + again_after) return State::unanswered;
        if (!starts_++) asked_ = now;
        started_ = now;
        heard_ = heard;
        send(proto::clip_text2_frame(Start{id_, std::uint32_t(text_->size()), sha256_}));
        return State::going;
    }
    for (room = std::min(room, at_once); room; --room) {
        const auto piece = pieces_.next();
        if (!piece) break;
        const auto data = as_bytes(*text_).subspan(*piece * piece_size);
        const auto part = data.first(std::min(piece_size, data.size()));
        if (!send(proto::clip_text2_frame(Piece{id_, std::uint16_t(*piece), {part.begin(), part.end()}}))) break;
        pieces_.sent(*piece);
    }
    return pieces_.whole() ? State::done : State::going;
}

void ClipText2Out::take(const Received& answer) {
    if (answer.id != id_ || answer.bitmap.size() != (count_ + 7) / 8) return;
    pieces_.held(0, answer.bitmap);
    answered_ = true;
}

}  // namespace qz::clip
