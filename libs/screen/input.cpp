#include "screen/input.h"

#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <ranges>
#include <utility>

#include "base/clock.h"
#include "diag/log.h"
#include "platform/places.h"
#include "platform/sessions.h"
#include "screen/overlay.h"

namespace qz::input {
namespace {

using namespace proto::input;
using platform::PointerStep;

// Where a fraction of `screen` lies among the pixels of the whole desktop.
std::pair<int, int> pixel(std::uint16_t x, std::uint16_t y, const Rect& screen) {
    auto at = [](int from, int size, int part) { return size < 2 ? from : from + (size - 1) * part / 65535; };
    return {at(screen.x, screen.width, x), at(screen.y, screen.height, y)};
}

// The same as fractions of the desktop, with the pointer kept inside it.
PointerStep place(std::uint16_t x, std::uint16_t y, const Rect& screen, const Rect& desktop) {
    if (desktop.width < 2 || desktop.height < 2) return {x, y};
    auto [left, top] = pixel(x, y, screen);
    auto part = [](int offset, int size) {
        return std::uint16_t(std::int64_t(std::clamp(offset, 0, size - 1)) * 65535 / (size - 1));
    };
    return {part(left - desktop.x, desktop.width), part(top - desktop.y, desktop.height)};
}

// Shift, Ctrl and Alt without a side mean the left ones.
std::uint16_t sided(std::uint16_t key) {
    switch (key) {
        case 0x10:
            return 0xa0;
        case 0x11:
            return 0xa2;
        case 0x12:
            return 0xa4;
        default:
            return key;
    }
}

void note_injected(std::size_t asked, const platform::Injected& done) {
    static std::mutex lock;
    static std::uint64_t asked_total = 0, accepted_total = 0;
    static std::uint64_t lost = 0;  // since something was accepted completely
    static std::optional<Instant> last_line;
    std::lock_guard guard(lock);
    asked_total += asked;
    accepted_total += done.accepted;
    auto now = Clock::now();
    if (!last_line || now - *last_line >= 2s) {
        last_line = now;
        auto session = platform::find_session(platform::own_session());
        diag("ввод: запрошено {}, применено {} (последний вызов {}/{}, ошибка {}), стол потока «{}»", asked_total,
             accepted_total, done.accepted, asked, done.code, session ? session->desktop() : "?");
    }
    auto before = lost;
    lost = done.accepted == asked ? 0 : lost + asked - done.accepted;
    if (lost && (!before || before / 50 != lost / 50))
        diag("ввод не принят системой (потеряно событий: {}, ошибка {})", lost, done.code);
    if (!lost && before) diag("ввод снова принимается системой");
}

void push_batch(std::vector<InputStep>& batch) {
    if (batch.empty()) return;
    if (platform::variable("QZ_INPUT_DRY") == "1") {
        for (const auto& step : batch) diag("ввод (проверка, без SendInput): {}", describe(step));
    } else {
        note_injected(batch.size(), platform::inject(batch));
    }
    batch.clear();
}

// Ctrl+Alt+Del as the person would press them.
void press_secure_attention() {
    constexpr std::uint16_t keys[] = {0xa2, 0xa4, 0x2e};
    std::vector<InputStep> steps;
    for (const auto key : keys) steps.push_back(platform::KeyStep{key, true});
    for (const auto key : std::views::reverse(keys)) steps.push_back(platform::KeyStep{key, false});
    const auto done = platform::inject(steps);
    if (done.accepted == steps.size())
        diag("Ctrl+Alt+Del: клавиши нажаты на этом ПК");
    else
        diag("Ctrl+Alt+Del на этом ПК недоступен, ошибка {}", done.code);
}

// Marks on the screen; false for other events.
bool mark(const proto::InputEvent& event, const Rect& screen) {
    if (auto* dot = std::get_if<PointerDot>(&event)) {
        auto [x, y] = pixel(dot->x, dot->y, screen);
        overlay::send(overlay::ShowPointer{x, y});
    } else if (std::holds_alternative<PointerHide>(event)) {
        overlay::send(overlay::HidePointer{});
    } else if (auto* point = std::get_if<proto::input::InkPoint>(&event)) {
        auto [x, y] = pixel(point->x, point->y, screen);
        overlay::send(overlay::InkPoint{x, y});
    } else if (std::holds_alternative<InkLift>(event)) {
        overlay::send(overlay::InkEnd{});
    } else if (std::holds_alternative<proto::input::InkClear>(event)) {
        overlay::send(overlay::InkClear{});
    } else if (auto* style = std::get_if<proto::input::InkStyle>(&event)) {
        overlay::send(
            overlay::InkStyle{std::uint32_t(style->red << 16 | style->green << 8 | style->blue), style->width});
    } else {
        return false;
    }
    return true;
}

}  // namespace

void apply(std::span<const proto::InputEvent> events, const Rect& screen) {
    Rect desktop = platform::desktop_area();
    std::vector<InputStep> batch;
    for (std::size_t i = 0; i < events.size(); ++i) {
        const auto& event = events[i];
        bool moves = std::holds_alternative<PointerMove>(event) || std::holds_alternative<PointerDot>(event);
        if (moves && i + 1 < events.size() && events[i + 1].index() == event.index()) continue;
        if (auto step = build(event, screen, desktop)) {
            batch.push_back(*step);
            continue;
        }
        push_batch(batch);
        if (std::holds_alternative<SecureAttention>(event))
            press_secure_attention();
        else
            mark(event, screen);
    }
    push_batch(batch);
}

std::optional<InputStep> build(const proto::InputEvent& event, const Rect& screen, const Rect& desktop) {
    if (auto* move = std::get_if<PointerMove>(&event)) return place(move->x, move->y, screen, desktop);
    if (auto* button = std::get_if<Button>(&event)) {
        if (button->button < 1 || button->button > 3) return {};
        auto step = place(button->x, button->y, screen, desktop);
        step.button = button->button;
        step.down = button->down;
        return step;
    }
    if (auto* wheel = std::get_if<Wheel>(&event)) {
        auto step = place(wheel->x, wheel->y, screen, desktop);
        step.wheel = wheel->delta;
        return step;
    }
    if (auto* key = std::get_if<Key>(&event); key && key->vk) return platform::KeyStep{sided(key->vk), key->down};
    return {};
}

// The flags are those that the log has always shown.
std::string describe(const InputStep& step) {
    if (auto* key = std::get_if<platform::KeyStep>(&step)) {
        constexpr std::uint16_t extended[] = {0x21, 0x22, 0x23, 0x24, 0x25, 0x26, 0x27, 0x28, 0x2c,
                                              0x2d, 0x2e, 0x5b, 0x5c, 0x5d, 0x6f, 0x90, 0xa3, 0xa5};
        unsigned flags = (std::ranges::find(extended, key->key) != std::end(extended) ? 1 : 0) | (key->down ? 0 : 2);
        return fmt::format("key vk={} flags={:#x}", key->key, flags);
    }
    auto& pointer = std::get<PointerStep>(step);
    constexpr unsigned moved = 0xc001, wheel = 0x800, pressed[] = {0, 0x2, 0x8, 0x20};
    unsigned flags = moved | (pointer.wheel ? wheel : 0) | pressed[pointer.button] << (pointer.down ? 0 : 1);
    return fmt::format("mouse dx={} dy={} data={} flags={:#x}", pointer.x, pointer.y, pointer.wheel, flags);
}

bool Held::note(const proto::InputEvent& event) {
    const auto before = std::pair(x_, y_);
    auto follow = [](auto& held, auto code, bool down) {
        bool known = std::ranges::find(held, code) != held.end();
        if (!down) std::erase(held, code);
        if (down && !known) held.push_back(code);
    };
    std::visit(
        [&](const auto& one) {
            if constexpr (requires { one.x; }) x_ = one.x, y_ = one.y;
        },
        event);
    if (auto* button = std::get_if<Button>(&event); button && button->button >= 1 && button->button <= 3)
        follow(buttons_, button->button, button->down);
    if (auto* key = std::get_if<Key>(&event); key && key->vk) follow(keys_, sided(key->vk), key->down);
    marked_ |= std::holds_alternative<PointerDot>(event) || std::holds_alternative<proto::input::InkPoint>(event);
    return before != std::pair(x_, y_);
}

std::vector<proto::InputEvent> Held::release() {
    std::vector<proto::InputEvent> events;
    for (auto button : std::exchange(buttons_, {})) events.push_back(Button{button, false, x_, y_});
    for (auto keys = std::exchange(keys_, {}); !keys.empty(); keys.pop_back())
        events.push_back(Key{keys.back(), false});
    if (std::exchange(marked_, false)) events.insert(events.end(), {PointerHide{}, proto::input::InkClear{}});
    return events;
}

}  // namespace qz::input
