// One input action of the specialist on the supported PC (channel 2).
// Positions run from 0 to 65535 across the watched screen, left to right and top to bottom.
#pragma once
#include <variant>

#include "proto/pack.h"

namespace qz::proto {

namespace input {

struct PointerMove {
    std::uint16_t x;
    std::uint16_t y;
};
struct Button {
    std::uint8_t button;  // 1 left, 2 right, 3 middle; others do nothing
    bool down;
    std::uint16_t x;
    std::uint16_t y;
};
struct Wheel {
    std::int16_t delta;  // 120 a notch
    std::uint16_t x;
    std::uint16_t y;
};
struct Key {
    std::uint16_t vk;  // Windows virtual-key code; 0 does nothing
    bool down;
};
struct SecureAttention {};  // Ctrl+Alt+Del
struct PointerDot {         // the specialist points at something
    std::uint16_t x;
    std::uint16_t y;
};
struct PointerHide {};
struct InkPoint {  // the next point of the open stroke, or the first of a new one
    std::uint16_t x;
    std::uint16_t y;
};
struct InkLift {};  // ends the stroke
struct InkClear {};
struct InkStyle {  // of the strokes that start from now on
    std::uint8_t red;
    std::uint8_t green;
    std::uint8_t blue;
    std::uint8_t width;  // pixels
};

}  // namespace input

using InputEvent =
    std::variant<input::PointerMove, input::Button, input::Wheel, input::Key, input::SecureAttention, input::PointerDot,
                 input::PointerHide, input::InkPoint, input::InkLift, input::InkClear, input::InkStyle>;

extern template void pack_to(Bytes&, const InputEvent&);
extern template std::optional<InputEvent> unpack(ByteView, const char**);

}  // namespace qz::proto
