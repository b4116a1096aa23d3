// The pointer of the supported PC, its place and its shape (channel 4).
#pragma once
#include <vector>

#include "proto/pack.h"

namespace qz::proto {

// A piece of a shape, or the place alone: then everything but x and y is 0.
struct CursorPiece {
    std::uint16_t x;  // 0 to 65535 across the screen
    std::uint16_t y;
    std::uint16_t shape;  // its key; 0 in a piece that only tells the place
    std::int16_t hot_x;
    std::int16_t hot_y;
    std::uint16_t width;
    std::uint16_t height;
    std::uint16_t index;
    std::uint16_t count;
    Bytes data;
};
extern template void pack_to(Bytes&, const CursorPiece&);
extern template std::optional<CursorPiece> unpack(ByteView, const char**);
bool is_place(ByteView piece);  // which the next one makes up for

// The payloads that carry a shape: `head` tells all but index, count and data. None for a shape that needs more
// than 64 pieces. `pixels` are width x height x 4 bytes.
std::vector<Bytes> cursor_shape_chunks(const CursorPiece& head, ByteView pixels);

}  // namespace qz::proto
