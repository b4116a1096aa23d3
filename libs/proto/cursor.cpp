#include "proto/cursor.h"

#include "proto/compact.h"

namespace qz::proto {

template void pack_to(Bytes&, const CursorPiece&);
template std::optional<CursorPiece> unpack(ByteView, const char**);

std::vector<Bytes> cursor_shape_chunks(const CursorPiece& head, ByteView pixels) {
    constexpr std::size_t piece_size = 900, max_pieces = 64;
    const std::size_t count = (pixels.size() + piece_size - 1) / piece_size;
    std::vector<Bytes> chunks;
    if (count > max_pieces) return chunks;
    CursorPiece piece = head;
    piece.count = count;
    for (piece.index = 0; piece.index < count; ++piece.index) {
        const auto data = pixels.subspan(piece.index * piece_size)
                              .first(std::min(piece_size, pixels.size() - piece.index * piece_size));
        piece.data.assign(data.begin(), data.end());
        chunks.push_back(pack(piece));
    }
    return chunks;
}

bool is_place(ByteView piece) {
    const auto place = unpack<CursorPiece>(piece);
    return place && place->count == 0;
}

}  // namespace qz::proto
