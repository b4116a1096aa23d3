#include "transfer/clipboard/pieces_out.h"

#include <algorithm>
#include <utility>

namespace qz::clip {
namespace {

constexpr std::size_t overtaken = 3;  // by so many later ones, a piece counts as lost
constexpr Clock::duration least_patience = 100ms, most_patience = 400ms;

}  // namespace

void PiecesOut::held(std::size_t first, ByteView bitmap) {
    heard_ = Clock::now();
    std::size_t newest = 0;
    const auto hold = [&](Piece& piece) {
        if (std::exchange(piece.held, true) || piece.turn <= newest) return;
        newest = piece.turn;
        patience_ = std::clamp<Clock::duration>(2 * elapsed(piece.sent, heard_), least_patience, most_patience);
    };
    first = std::min(first, pieces_.size());
    for (auto i = first_missing_; i < first; ++i) hold(pieces_[i]);
    for (std::size_t i = first; i < std::min(pieces_.size(), first + 8 * bitmap.size()); ++i)
        if (bitmap[(i - first) / 8] >> (i - first) % 8 & 1) hold(pieces_[i]);
    while (!whole() && pieces_[first_missing_].held) ++first_missing_;
    for (auto i = first_missing_; i < first_new_; ++i) {
        auto& piece = pieces_[i];
        if (piece.held || !piece.turn || piece.turn + overtaken > newest) continue;
        piece.turn = 0;
        lost_.push_back(i);
    }
}

std::optional<std::size_t> PiecesOut::next() {
    while (!lost_.empty() && pieces_[lost_.front()].held) lost_.pop_front();
    if (!lost_.empty()) return lost_.front();
    while (first_new_ < pieces_.size() && pieces_[first_new_].held) ++first_new_;
    if (first_new_ < pieces_.size()) return first_new_;
    const auto now = Clock::now();
    if (elapsed(heard_, now) < patience_) return {};
    for (auto i = first_missing_; i < pieces_.size(); ++i)
        if (!pieces_[i].held && elapsed(pieces_[i].sent, now) >= patience_) return i;
    return {};
}

void PiecesOut::sent(std::size_t piece) {
    pieces_[piece].turn = ++turn_;
    pieces_[piece].sent = Clock::now();
    if (!lost_.empty() && lost_.front() == piece) lost_.pop_front();
    first_new_ = std::max(first_new_, piece + 1);
}

}  // namespace qz::clip
