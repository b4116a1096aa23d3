// Which pieces of a text or an image to send next to a peer that says what it has.
#pragma once
#include <deque>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"

namespace qz::clip {

class PiecesOut {
public:
    explicit PiecesOut(std::size_t count) : pieces_(count) {}

    // The peer has all before `first`, and those of the bitmap that begins there, least significant bit first.
    void held(std::size_t first, ByteView bitmap);
    bool whole() const { return first_missing_ == pieces_.size(); }

    std::optional<std::size_t> next();  // nothing while answers are awaited
    void sent(std::size_t piece);

private:
    struct Piece {
        bool held = false;
        std::size_t turn = 0;  // when it was last sent, in their order; 0 if never, or if it got lost
        Instant sent;
    };
    std::vector<Piece> pieces_;
    std::deque<std::size_t> lost_;
    std::size_t first_missing_ = 0, first_new_ = 0, turn_ = 0;
    Instant heard_;
    Clock::duration patience_ = std::chrono::milliseconds(400);
};

}  // namespace qz::clip
