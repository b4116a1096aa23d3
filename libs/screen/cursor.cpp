#include "screen/cursor.h"

#include <algorithm>
#include <utility>

#include "proto/cursor.h"

namespace qz::cursor {
namespace {

constexpr int most_side = 64;
// An animated pointer would fill a slow road by itself: from the third shape within this time on, each waits.
constexpr auto animation = 1s;
constexpr auto between_shapes = 250ms;

std::uint16_t fraction(int place, int size) {
    return size < 2 ? 0 : std::uint16_t(std::int64_t(std::clamp(place, 0, size - 1)) * 65535 / (size - 1));
}

// Viewers take no larger shape, and people who see badly have one.
void shrink(platform::CursorShape& shape) {
    const int side = std::max(shape.width, shape.height);
    if (side <= most_side) return;
    const int width = std::max(shape.width * most_side / side, 1),
              height = std::max(shape.height * most_side / side, 1);
    Bytes pixels;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            append(pixels,
                   ByteView(shape.pixels)
                       .subspan((std::size_t(y * side / most_side) * shape.width + x * side / most_side) * 4, 4));
    shape = {width, height, shape.hot_x * most_side / side, shape.hot_y * most_side / side, std::move(pixels)};
}

}  // namespace

std::vector<Bytes> Teller::packets(const platform::Rect& screen) {
    if (!watch_) watch_.emplace();
    auto pointer = watch_->pointer();
    if (!pointer) return {};
    Told now{fraction(pointer->x - screen.x, screen.width), fraction(pointer->y - screen.y, screen.height),
             pointer->shape};
    if (told_ && elapsed(shape_before_) < animation && elapsed(shape_told_) < between_shapes) now.shape = told_->shape;
    auto before = std::exchange(told_, now);
    if (before && before->shape == now.shape && before->x == now.x && before->y == now.y) return {};

    proto::CursorPiece piece{.x = now.x, .y = now.y};
    if (!before || before->shape != now.shape) {
        shape_before_ = std::exchange(shape_told_, Clock::now());
        auto shape = watch_->shape();
        if (shape && shape->width > 0 && shape->height > 0) {
            shrink(*shape);
            piece.shape = std::max<std::uint16_t>(std::uint16_t(now.shape), 1);
            piece.hot_x = std::int16_t(shape->hot_x);
            piece.hot_y = std::int16_t(shape->hot_y);
            piece.width = std::uint16_t(shape->width);
            piece.height = std::uint16_t(shape->height);
            return proto::cursor_shape_chunks(piece, shape->pixels);
        }
    }
    return {proto::pack(piece)};
}

void Teller::rest() {
    watch_.reset();
    start_over();
}

}  // namespace qz::cursor
