#include "video/moved_areas.h"

#include <algorithm>

#include "proto/compact.h"

namespace qz::picture {
namespace {

constexpr std::size_t most_moves = 32;

// One axis of a move.
struct Span {
    std::int64_t from, to, length;
};

// What of it lies inside the picture at both ends.
Span clipped(Span span, std::int64_t extent) {
    auto& [from, to, length] = span;
    const auto cut = [&length](std::int64_t& start, std::int64_t& other) {
        if (start >= 0) return;
        length += start;
        other -= start;
        start = 0;
    };
    cut(from, to);
    cut(to, from);
    length = std::min({length, extent - from, extent - to});
    return span;
}

// The chroma samples that a span of pixels touches.
Span halved(Span span) {
    const auto touched = [&](std::int64_t start) { return ((start + span.length + 1) >> 1) - (start >> 1); };
    return {span.from >> 1, span.to >> 1, std::max(touched(span.from), touched(span.to))};
}

struct Rect {
    Span x, y;

    bool empty() const { return x.length <= 0 || y.length <= 0; }
};
Rect whole(const Move& move) { return {{move.from_x, move.to_x, move.width}, {move.from_y, move.to_y, move.height}}; }
Rect clipped(const Rect& rect, Size size) { return {clipped(rect.x, size.width), clipped(rect.y, size.height)}; }

void move_in_plane(std::uint8_t* plane, Size size, std::size_t sample_bytes, const Rect& wanted) {
    const auto [x, y] = clipped(wanted, size);
    if (Rect{x, y}.empty()) return;
    const auto at = [&](std::int64_t column, std::int64_t row) {
        return plane + (std::size_t(row) * size.width + std::size_t(column)) * sample_bytes;
    };
    // Rows that are still to be read must not be written before.
    const bool upwards = y.to >= y.from;
    for (std::int64_t i = 0; i < y.length; ++i) {
        const auto row = upwards ? y.length - 1 - i : i;
        std::memmove(at(x.to, y.to + row), at(x.from, y.from + row), std::size_t(x.length) * sample_bytes);
    }
}

}  // namespace

std::optional<MovedAreas> read_moves(const proto::VideoChunk& chunk) {
    const Size size{chunk.frame.width, chunk.frame.height};
    if (chunk.frame.key || chunk.count != 0 || size.area() == 0) return std::nullopt;
    auto moves = proto::unpack<std::vector<Move>>(chunk.data);
    if (!moves || moves->empty() || moves->size() > most_moves) return std::nullopt;
    const auto inside = [](std::int64_t from, std::int64_t to, std::int64_t length, std::int64_t extent) {
        const auto near = [&](std::int64_t at) { return at >= -2 * extent && at < 2 * extent; };
        return length >= 1 && length <= extent && near(from) && near(to);
    };
    for (const auto& move : *moves)
        if (!inside(move.from_x, move.to_x, move.width, size.width) ||
            !inside(move.from_y, move.to_y, move.height, size.height))
            return std::nullopt;
    return MovedAreas{chunk.frame.au, chunk.index, size, std::move(*moves)};
}

void move_bgra(Bytes& bgra, const MovedAreas& areas) {
    for (const auto& move : areas.moves) move_in_plane(bgra.data(), areas.size, 4, whole(move));
}

void move_nv12(Bytes& nv12, const MovedAreas& areas) {
    const Size chroma{areas.size.width / 2, areas.size.height / 2};
    for (const auto& move : areas.moves) {
        const auto rect = whole(move);
        move_in_plane(nv12.data(), areas.size, 1, rect);
        move_in_plane(nv12.data() + areas.size.area(), chroma, 2, {halved(rect.x), halved(rect.y)});
    }
}

std::vector<Patch> moved_patches(ByteView bgra, const MovedAreas& areas) {
    std::vector<Patch> patches;
    std::size_t pixels = 0;
    for (const auto& move : areas.moves) {
        const auto rect = clipped(whole(move), areas.size);
        if (rect.empty()) continue;
        pixels += std::size_t(rect.x.length * rect.y.length);
        if (pixels >= areas.size.area()) return {};
        auto& patch = patches.emplace_back(std::uint16_t(rect.x.to), std::uint16_t(rect.y.to),
                                           std::uint16_t(rect.x.length), std::uint16_t(rect.y.length), Bytes());
        patch.bgra.reserve(Size{patch.width, patch.height}.bgra_bytes());
        for (std::uint32_t row = patch.y; row < std::uint32_t(patch.y) + patch.height; ++row)
            append(patch.bgra,
                   bgra.subspan((std::size_t(row) * areas.size.width + patch.x) * 4, std::size_t(patch.width) * 4));
    }
    return patches;
}

}  // namespace qz::picture
