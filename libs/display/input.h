// Mouse and keyboard: acting on them in the person's place, and keeping the person's own ones still.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <variant>

#include "base/result.h"

namespace qz::platform {

// Moves the pointer; then turns the wheel, or presses or releases a button.
struct PointerStep {
    std::uint16_t x = 0, y = 0;  // 0 to 65535 across the whole desktop
    std::int16_t wheel = 0;      // 120 for one notch away from the person
    std::uint8_t button = 0;     // 0 none, 1 left, 2 right, 3 middle
    bool down = false;
    bool operator==(const PointerStep&) const = default;
};
// Letters and signs are those of this PC's layout; where it has no such letter, the key in its US place is meant.
struct KeyStep {
    std::uint16_t key = 0;  // virtual-key code, left and right told apart
    bool down = false;
    bool operator==(const KeyStep&) const = default;
};
using InputStep = std::variant<PointerStep, KeyStep>;

struct Injected {
    std::size_t accepted = 0;  // from the front of the list
    int code = 0;              // why the rest was not
};
// Does the steps in their order. The display does not repeat a key by itself: it stays down until it is released, but
// on GNOME, where programs repeat it, only for a moment, unless it is one like Shift.
Injected inject(std::span<const InputStep> steps);
// Until the next step: the display repeats again what other programs press.
void rest_hand();

// Lets go of every key and button that an earlier process held down in this way and left so; returns their number.
std::size_t release_left_over();

// Hears the person press Ctrl+Alt+Del on the PC's own keyboard, whichever program has the keyboard. The desktop doesn't
// get these keys.
class OwnKeyboard {
public:
    OwnKeyboard();
    ~OwnKeyboard();
    bool called();  // since the last time; ask often, as the keyboard is given back only then

    static bool can_be_heard();  // not under Wayland

private:
    struct State;
    std::unique_ptr<State> state_;
};

// While it lives, the person's own mouse and keyboard do nothing; injected input still works.
// It ends with the process, however that ends.
class LocalInputBlock {
public:
    static Result<std::unique_ptr<LocalInputBlock>> start();
    ~LocalInputBlock();

    // Takes in devices plugged in since; call it now and then. An error: the block is gone.
    Result<> renew();
    // The person pressed Ctrl+Alt+Del: nobody may keep his own mouse and keyboard from him then.
    bool taken_back() const;

private:
    struct State;
    explicit LocalInputBlock(std::unique_ptr<State>);
    std::unique_ptr<State> state_;
};

}  // namespace qz::platform
