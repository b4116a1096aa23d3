// Parts of the picture that the peer saw move, while nothing else changed: shown by moving them here too, without
// decoding anything.
#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "pixels/size.h"
#include "proto/video.h"

namespace qz::picture {

// On the wire a list of these, fields in this order.
struct Move {
    std::int32_t from_x, from_y, to_x, to_y, width, height;
};
struct MovedAreas {
    std::uint32_t base;      // the frame they apply to
    std::uint16_t sequence;  // 0 for the first update after that frame
    Size size;               // of the picture
    std::vector<Move> moves;
};

// Reads the list of moves that a chunk with count 0 carries. Nothing when the chunk is no such one, or when it holds
// not 1 to 32 moves or one that lies far outside the picture.
std::optional<MovedAreas> read_moves(const proto::VideoChunk& chunk);

// A part of a BGRA picture.
struct Patch {
    std::uint16_t x = 0, y = 0, width = 0, height = 0;
    Bytes bgra;
};

// Both take a whole picture of areas.size.
void move_bgra(Bytes& bgra, const MovedAreas& areas);
void move_nv12(Bytes& nv12, const MovedAreas& areas);
// Where the moves went, cut out of the moved picture. None when that is no less than the whole picture: moves may
// overlap.
std::vector<Patch> moved_patches(ByteView bgra, const MovedAreas& areas);

}  // namespace qz::picture
