#include "display/input.h"

#include <X11/XKBlib.h>
#include <X11/extensions/XInput.h>
#include <X11/extensions/XInput2.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>

#include <algorithm>
#include <array>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "display/display.h"
#include "display/linux/gnome/compositor.h"
#include "display/linux/gnome/visit.h"
#include "display/linux/keys.h"
#include "display/linux/x11.h"
#include "display/linux/xlib.h"
#include "platform/errors.h"

namespace qz::platform {
namespace {

// The devices behind the display's one pointer and one keyboard. Two of them belong to XTest, by which we act;
// the rest are the person's.
struct Device {
    int id = 0;
    bool keyboard = false, ours = false;
};
std::vector<Device> devices(::Display* display) {
    std::vector<Device> found;
    int count = 0;
    auto* list = XIQueryDevice(display, XIAllDevices, &count);
    for (int i = 0; list && i < count; ++i) {
        if (list[i].use != XISlavePointer && list[i].use != XISlaveKeyboard) continue;
        bool ours = std::string_view(list[i].name).find("XTEST") != std::string_view::npos;
        found.push_back({list[i].deviceid, list[i].use == XISlaveKeyboard, ours});
    }
    if (list) XIFreeDeviceInfo(list);
    return found;
}

bool bit(const char* bits, int at) { return bits[at / 8] >> (at % 8) & 1; }

// A living process owns a selection for each key and button that it holds down. The display drops these with it.
Atom claim_of(::Display* display, char kind, int code) {
    return XInternAtom(display, ("_QZ_HELD_" + (kind + std::to_string(code))).c_str(), False);
}
bool claimed(::Display* display, char kind, int code) {
    return XGetSelectionOwner(display, claim_of(display, kind, code)) != None;
}

// Releases every key and button that these devices hold down for nobody who still lives, and counts them.
std::size_t let_go(::Display* display, bool ours) {
    std::size_t released = 0;
    for (const auto& device : devices(display)) {
        if (device.ours != ours) continue;
        XDevice* open = XOpenDevice(display, device.id);
        if (!open) continue;
        XDeviceState* state = XQueryDeviceState(display, open);
        auto* part = state ? state->data : nullptr;
        for (int i = 0; part && i < state->num_classes; ++i) {
            if (part->c_class == KeyClass) {
                for (int key = 0; key < 256; ++key) {
                    if (!bit(reinterpret_cast<XKeyState*>(part)->keys, key) || (ours && claimed(display, 'k', key)))
                        continue;
                    XTestFakeDeviceKeyEvent(display, open, key, False, nullptr, 0, 0);
                    ++released;
                }
            } else if (part->c_class == ButtonClass) {
                for (int button = 1; button < 256; ++button) {
                    if (!bit(reinterpret_cast<XButtonState*>(part)->buttons, button) ||
                        (ours && claimed(display, 'b', button)))
                        continue;
                    XTestFakeDeviceButtonEvent(display, open, button, False, nullptr, 0, 0);
                    ++released;
                }
            }
            part = reinterpret_cast<XInputClass*>(reinterpret_cast<char*>(part) + part->length);
        }
        if (state) XFreeDeviceState(state);
        XCloseDevice(display, open);
    }
    XSync(display, False);
    return released;
}

// The connection by which this process acts, with what it holds down there.
class Hand {
public:
    bool ready() {
        const char* name = std::getenv("DISPLAY");
        if (display_ && x11::alive(display_.get()) && name && name == display_name_) {
            bool layout_changed = false;
            for (XEvent event; XPending(display_.get());) {
                XNextEvent(display_.get(), &event);
                layout_changed |= event.type != SelectionClear;  // these come of our own claims
            }
            if (layout_changed) read_keys();
            return true;
        }
        display_ = nullptr;
        display_name_ = name ? name : "";
        held_.clear();
        wheel_ = 0;
        display_ = x11::open_xlib();
        int event, error, major, minor;
        if (!display_ || !XTestQueryExtension(display_.get(), &event, &error, &major, &minor)) return false;
        claims_ = XCreateWindow(display_.get(), DefaultRootWindow(display_.get()), 0, 0, 1, 1, 0, 0, InputOnly,
                                CopyFromParent, 0, nullptr);
        XTestGrabControl(display_.get(), True);  // go on while another program grabs the whole display
        take_layout();
        repeat_keys(false);
        return true;
    }
    void rest() {
        if (display_) repeat_keys(true);
        display_ = nullptr;
    }

    void act(const PointerStep& step, const Rect& desktop) {
        auto pixel = [](int fraction, int size) { return (fraction * (size - 1) + 32767) / 65535; };
        XTestFakeMotionEvent(display_.get(), -1, desktop.x + pixel(step.x, desktop.width),
                             desktop.y + pixel(step.y, desktop.height), 0);
        constexpr int notch = 120, buttons[] = {0, 1, 3, 2};  // left, right, middle
        for (wheel_ += step.wheel; std::abs(wheel_) >= notch; wheel_ -= wheel_ > 0 ? notch : -notch) {
            XTestFakeButtonEvent(display_.get(), wheel_ > 0 ? 4 : 5, True, 0);
            XTestFakeButtonEvent(display_.get(), wheel_ > 0 ? 4 : 5, False, 0);
        }
        if (step.button >= 1 && step.button <= 3) {
            XTestFakeButtonEvent(display_.get(), buttons[step.button], step.down, 0);
            claim('b', buttons[step.button], step.down);
        }
    }
    void act(const KeyStep& step, const Rect&) {
        const auto group = state().group;
        if ((step.key == left_ctrl || step.key == right_alt) && step.down && keys_.has_alt_gr(group)) {
            if (step.key == right_alt) release(left_ctrl);
            if (step.key == left_ctrl && held_.contains(right_alt)) return;
        }
        // The display drops a second press, but the peer's keyboard repeats by pressing again. Letting go of Super or
        // Alt alone would open a menu.
        if (step.down && held_.contains(step.key) && !repeats(step.key)) return;
        const bool held = release(step.key);
        const int key = keys_.code(step.key, group);
        if (!key || (held && !step.down)) return;
        // A digit of the numeric pad is meant as one, also while NumLock is off here.
        const bool lock = step.down && is_pad_digit(step.key) && !(state().locked_mods & num_lock_);
        if (lock) XkbLockModifiers(display_.get(), XkbUseCoreKbd, num_lock_, num_lock_);
        press(key, step.down);
        if (lock) XkbLockModifiers(display_.get(), XkbUseCoreKbd, num_lock_, 0);
        if (step.down) held_.emplace(step.key, key);
    }
    // Whether the display took everything.
    bool finish() {
        XSync(display_.get(), False);
        return x11::alive(display_.get());
    }

private:
    static bool is_pad_digit(std::uint16_t key) { return (key >= 0x60 && key <= 0x69) || key == 0x6e; }
    XkbStateRec state() const {
        XkbStateRec state{};
        XkbGetState(display_.get(), XkbUseCoreKbd, &state);
        return state;
    }
    // The same key as was pressed, whatever the layout says by now.
    bool release(std::uint16_t virtual_key) {
        const auto held = held_.extract(virtual_key);
        if (held) press(held.mapped(), false);
        return bool(held);
    }
    void press(int key, bool down) {
        XTestFakeKeyEvent(display_.get(), key, down, 0);
        claim('k', key, down);
    }
    void claim(char kind, int code, bool held) {
        XSetSelectionOwner(display_.get(), claim_of(display_.get(), kind, code), held ? claims_ : None, CurrentTime);
    }

    // The person's keyboard can have a layout that the one we act by has not.
    void take_layout() {
        auto all = devices(display_.get());
        auto find = [&](bool ours) {
            return std::ranges::find_if(all, [&](auto& device) { return device.keyboard && device.ours == ours; });
        };
        auto theirs = find(false), own = find(true);
        if (theirs != all.end() && own != all.end()) {
            if (auto* layout = XkbGetMap(display_.get(), XkbAllMapComponentsMask, theirs->id)) {
                layout->device_spec = own->id;
                XkbSetMap(display_.get(), XkbAllMapComponentsMask, layout);
                XkbFreeKeyboard(layout, 0, True);
            }
        }
        keyboard_ = own != all.end() ? unsigned(own->id) : XkbUseCoreKbd;
        constexpr unsigned long changes = XkbNewKeyboardNotifyMask | XkbMapNotifyMask;
        XkbSelectEvents(display_.get(), XkbUseCoreKbd, changes, changes);
        read_keys();
    }
    void read_keys() {
        XSync(display_.get(), True);
        keys_ = Keys(display_.get(), keyboard_);
        num_lock_ = XkbKeysymToModifiers(display_.get(), XK_Num_Lock);
    }
    // The display would repeat a key until a late release arrives. What holds for a keyboard counts there once it
    // follows another one: so the person's lets go of a key that isn't down. Afterwards all is again as the person
    // wants it.
    void repeat_keys(bool on) {
        constexpr int no_key = 255;
        for (const auto& device : devices(display_.get())) {
            XDevice* open = device.keyboard && !device.ours ? XOpenDevice(display_.get(), XID(device.id)) : nullptr;
            if (!open) continue;
            XTestFakeDeviceKeyEvent(display_.get(), open, no_key, False, nullptr, 0, 0);
            XCloseDevice(display_.get(), open);
        }
        XkbDescRec persons{};
        persons.device_spec = XkbUseCoreKbd;
        const bool known = on && XkbGetControls(display_.get(), XkbControlsEnabledMask, &persons) == Success;
        XkbChangeEnabledControls(display_.get(), keyboard_, XkbRepeatKeysMask,
                                 known ? persons.ctrls->enabled_ctrls : 0);
        XkbFreeControls(&persons, 0, True);
        XSync(display_.get(), False);
    }

    x11::Xlib display_;
    std::string display_name_;
    ::Window claims_ = None;
    Keys keys_;
    unsigned keyboard_ = XkbUseCoreKbd;
    unsigned num_lock_ = 0;              // the modifier that it sets
    std::map<std::uint16_t, int> held_;  // what is down, by virtual-key code
    int wheel_ = 0;                      // what is left of a notch
};

std::mutex acting;
Hand& hand = *new Hand;  // a thread may still act while the process ends

constexpr std::array delete_keys{XK_Delete, XK_KP_Delete};
constexpr std::array call_modifiers{XK_Control_L, XK_Control_R, XK_Alt_L, XK_Alt_R};

}  // namespace

Injected inject(std::span<const InputStep> steps) {
    if (gnome::draws_the_screen()) return gnome::Visit::join()->act(steps);
    std::lock_guard guard(acting);
    Rect desktop = desktop_area();
    if (!hand.ready() || desktop.empty()) return {0, missing};
    for (const auto& step : steps) std::visit([&](const auto& one) { hand.act(one, desktop); }, step);
    if (!hand.finish()) return {0, gone};
    return {steps.size(), 0};
}

void rest_hand() {
    std::lock_guard guard(acting);
    hand.rest();
}

std::size_t release_left_over() {
    auto display = x11::open_xlib();
    return display ? let_go(display.get(), true) : 0;
}

namespace {

// The number by which a connection knows its XInput events; nothing without that extension.
std::optional<int> xinput(::Display* display) {
    int opcode, event, error, major = 2, minor = 2;
    if (!XQueryExtension(display, "XInputExtension", &opcode, &event, &error) ||
        XIQueryVersion(display, &major, &minor))
        return std::nullopt;
    return opcode;
}

}  // namespace

struct OwnKeyboard::State {
    // Under Wayland a specialist's own Ctrl+Alt+Del could pass for the person's.
    x11::Xlib display = can_be_heard() ? x11::open_xlib() : nullptr;
    std::optional<int> events = display ? xinput(display.get()) : std::nullopt;
    std::set<std::pair<int, KeySym>> held;       // Ctrl and Alt, by keyboard
    std::optional<Instant> to_take = Instant();  // when the combination is next to be taken from the desktop

    // The desktop would switch the PC off, or sign the person out, who only wants his mouse back.
    void take_combination() {
        bool refused = false;  // somebody else has it, such as another service of this PC
        constexpr std::array locks{LockMask, Mod2Mask, Mod3Mask, Mod5Mask};  // such as NumLock, whichever is on
        std::array<XIGrabModifiers, 1 << locks.size()> modifiers{};
        for (std::size_t choice = 0; choice < modifiers.size(); ++choice) {
            int& mask = modifiers[choice].modifiers = ControlMask | Mod1Mask;
            for (std::size_t lock = 0; lock < locks.size(); ++lock)
                if (choice >> lock & 1) mask |= locks[lock];
        }
        unsigned char keys[XIMaskLen(XI_KeyPress)] = {};
        XISetMask(keys, XI_KeyPress);
        for (const auto& device : devices(display.get())) {
            if (!device.keyboard || device.ours) continue;
            XIEventMask events{device.id, sizeof keys, keys};
            for (const auto key : delete_keys) {
                auto left = modifiers;  // the library writes into them
                refused |= XIGrabKeycode(display.get(), device.id, XKeysymToKeycode(display.get(), key),
                                         DefaultRootWindow(display.get()), XIGrabModeAsync, XIGrabModeAsync, False,
                                         &events, int(left.size()), left.data()) != 0;
            }
        }
        to_take = refused ? std::optional(Clock::now() + 1s) : std::nullopt;
    }
    // While the keyboard is ours, the desktop doesn't hear that Ctrl and Alt are let go.
    void give_back(int keyboard) {
        XIUngrabDevice(display.get(), keyboard, CurrentTime);
        for (const auto key : call_modifiers)
            XTestFakeKeyEvent(display.get(), XKeysymToKeycode(display.get(), key), False, 0);
        XSync(display.get(), False);
    }

    bool is_call(XEvent& event) {
        if (event.type != GenericEvent || event.xcookie.extension != events ||
            !XGetEventData(display.get(), &event.xcookie))
            return false;
        const int kind = event.xcookie.evtype;
        if (kind == XI_HierarchyChanged || kind == XI_KeyPress) {
            const int keyboard = kind == XI_KeyPress ? static_cast<XIDeviceEvent*>(event.xcookie.data)->deviceid : 0;
            const bool added = kind == XI_HierarchyChanged &&
                               static_cast<XIHierarchyEvent*>(event.xcookie.data)->flags & XIDeviceEnabled;
            XFreeEventData(display.get(), &event.xcookie);
            if (keyboard) give_back(keyboard);
            if (added) to_take = Instant();
            return false;
        }
        const auto& key = *static_cast<XIRawEvent*>(event.xcookie.data);
        const int device = key.sourceid;
        const bool down = kind == XI_RawKeyPress;
        const KeySym meaning = XkbKeycodeToKeysym(display.get(), KeyCode(key.detail), 0, 0);
        XFreeEventData(display.get(), &event.xcookie);
        if (!down)
            held.erase({device, meaning});
        else if (std::ranges::count(call_modifiers, int(meaning)))
            held.emplace(device, meaning);
        const auto holds = [&](KeySym left, KeySym right) {
            return held.contains({device, left}) || held.contains({device, right});
        };
        if (!down || !std::ranges::count(delete_keys, int(meaning)) || !holds(XK_Control_L, XK_Control_R) ||
            !holds(XK_Alt_L, XK_Alt_R))
            return false;
        // The person's own may not be in the list at this moment, as it is taken from the desktop.
        return std::ranges::none_of(devices(display.get()),
                                    [&](const auto& known) { return known.id == device && known.ours; });
    }
};

OwnKeyboard::OwnKeyboard() : state_(std::make_unique<State>()) {
    if (!state_->events) return;
    unsigned char keys[XIMaskLen(XI_RawKeyRelease)] = {};
    for (const int kind : {XI_RawKeyPress, XI_RawKeyRelease, XI_HierarchyChanged}) XISetMask(keys, kind);
    XIEventMask mask{XIAllDevices, sizeof keys, keys};
    XISelectEvents(state_->display.get(), DefaultRootWindow(state_->display.get()), &mask, 1);
    XSync(state_->display.get(), False);
}
OwnKeyboard::~OwnKeyboard() = default;

bool OwnKeyboard::called() {
    auto* display = state_->display.get();
    bool called = false;
    while (state_->events && x11::alive(display) && XPending(display) > 0) {
        XEvent event;
        XNextEvent(display, &event);
        called |= state_->is_call(event);
    }
    if (state_->events && state_->to_take && *state_->to_take <= Clock::now() && x11::alive(display))
        state_->take_combination();
    return called;
}

bool OwnKeyboard::can_be_heard() {
    const auto link = x11::shared();
    return link && !x11::is_guest(*link);
}

struct LocalInputBlock::State {
    x11::Xlib display;
    std::vector<int> held;
    int events = 0;  // the kind of those that XInput gives
    bool taken_back = false;

    Result<> hold_new() {
        for (const auto& device : devices(display.get())) {
            if (device.ours || std::ranges::find(held, device.id) != held.end()) continue;
            unsigned char keys[XIMaskLen(XI_KeyPress)] = {};
            if (device.keyboard) XISetMask(keys, XI_KeyPress);
            XIEventMask mask{device.id, sizeof keys, keys};
            if (XIGrabDevice(display.get(), device.id, DefaultRootWindow(display.get()), CurrentTime, 0,
                             XIGrabModeAsync, XIGrabModeAsync, False, &mask) != 0)
                return fail("ввод не заблокирован", busy);
            held.push_back(device.id);
        }
        return {};
    }
    bool takes_back(XEvent& event) const {
        if (event.type != GenericEvent || event.xcookie.extension != events || event.xcookie.evtype != XI_KeyPress ||
            !XGetEventData(display.get(), &event.xcookie))
            return false;
        const auto& press = *static_cast<XIDeviceEvent*>(event.xcookie.data);
        constexpr int both = ControlMask | Mod1Mask;
        const KeySym key = XkbKeycodeToKeysym(display.get(), KeyCode(press.detail), 0, 0);
        const bool pressed = (press.mods.effective & both) == both && (key == XK_Delete || key == XK_KP_Delete);
        XFreeEventData(display.get(), &event.xcookie);
        return pressed;
    }
};

Result<std::unique_ptr<LocalInputBlock>> LocalInputBlock::start() {
    if (const auto link = x11::shared(); link && x11::is_guest(*link))
        return fail("рабочий стол на Wayland этого не позволяет", denied);
    auto state = std::make_unique<State>();
    state->display = x11::open_xlib();
    if (!state->display) return x11::no_display();
    auto* display = state->display.get();
    const auto events = xinput(display);
    if (!events) return fail("ввод не заблокирован", missing);
    state->events = *events;
    unsigned char changes[XIMaskLen(XI_HierarchyChanged)] = {};
    XISetMask(changes, XI_HierarchyChanged);
    XIEventMask mask{XIAllDevices, sizeof changes, changes};
    XISelectEvents(display, DefaultRootWindow(display), &mask, 1);
    let_go(display, false);  // what is down now would stay down
    if (auto held = state->hold_new(); !held) return std::unexpected(held.error());
    return std::unique_ptr<LocalInputBlock>(new LocalInputBlock(std::move(state)));
}

LocalInputBlock::LocalInputBlock(std::unique_ptr<State> state) : state_(std::move(state)) {}
LocalInputBlock::~LocalInputBlock() = default;
bool LocalInputBlock::taken_back() const { return state_->taken_back; }

Result<> LocalInputBlock::renew() {
    auto* display = state_->display.get();
    if (!x11::alive(display)) return x11::no_display();
    bool changed = false;
    while (XPending(display) > 0) {
        XEvent event;
        XNextEvent(display, &event);
        state_->taken_back |= state_->takes_back(event);
        changed = true;
    }
    return changed ? state_->hold_new() : Result<>{};
}

}  // namespace qz::platform
