#include "display/linux/gnome/visit.h"

#include <X11/XKBlib.h>
#include <X11/keysym.h>
#include <linux/input-event-codes.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>
#include <thread>

#include "base/clock.h"
#include "display/linux/gnome/compositor.h"
#include "display/linux/gnome/layout.h"
#include "display/linux/keys.h"
#include "display/linux/xlib.h"
#include "platform/errors.h"

namespace qz::platform::gnome {
namespace {

constexpr auto remote = "org.gnome.Mutter.RemoteDesktop", of_remote = "org.gnome.Mutter.RemoteDesktop.Session";
constexpr auto pictures = "org.gnome.Mutter.ScreenCast", of_pictures = "org.gnome.Mutter.ScreenCast.Session";
constexpr auto monitors = "org.gnome.Mutter.DisplayConfig", sessions = "org.gnome.SessionManager";
constexpr auto new_devices = 20ms;  // programs miss what comes in the first moments of a new mouse or keyboard
constexpr auto open_again = 1s;     // after a failure
constexpr auto pointing_rests = 1s;
constexpr auto let_go_after = 300ms;  // before programs begin to repeat a key
constexpr auto layout_lasts = 1s;     // the person may have changed it since
constexpr int below_panel = 100;      // pixels from the top of a monitor, also where all is large

// The keyboard of the guest display is the compositor's, with its numbers counted from here.
constexpr int first_key = 8;

struct Screen {
    Output output;
    std::string stream;  // by which the compositor knows it
};

}  // namespace

struct Visit::State {
    std::mutex lock;
    Bus bus;
    Instant tried;
    // Keys, buttons and the wheel. No monitor belongs to it, so only the person ends it, or the whole desktop its end.
    std::string hand;
    bool closed = false, dismissed = false;
    // Where the pointer goes: that counts within a monitor's pictures, also while nobody takes them. A change of the
    // monitors ends it. A compositor that has one while it ends never does (GNOME 43), and signing out then takes 10
    // seconds more: so it is there only while the pointer moves, and not when the desktop says that it ends.
    std::string pointing;
    Instant pointed;
    std::optional<std::pair<int, int>> place;  // to which it went last
    std::string monitor;                       // on which that was, also in an earlier one
    bool ending = false;
    std::vector<Screen> screens;
    Rect desktop;

    Instant layout_taken;
    Keys keys;
    unsigned group = 0;  // the layout in use
    std::uint32_t pad_point = XK_period;
    int wheel = 0;                       // what is left of a notch
    std::map<std::uint16_t, int> codes;  // of the keys that are down
    std::uint16_t newest = 0;            // of them, the one that programs would repeat
    Instant pressed;
    int refused = 0;

    static int on_closed(sd_bus_message* message, void* self, sd_bus_error*) {
        auto& state = *static_cast<State*>(self);
        const std::string_view path = sd_bus_message_get_path(message);
        if (path == state.hand) state.closed = true;
        if (path == state.pointing) state.pointing.clear();
        return 0;
    }
    static int on_monitors(sd_bus_message*, void* self, sd_bus_error*) {
        static_cast<State*>(self)->pointing.clear();
        return 0;
    }
    static int on_ending(sd_bus_message*, void* self, sd_bus_error*) {
        static_cast<State*>(self)->ending = true;
        return 0;
    }

    void hear() {
        while (bus && sd_bus_process(bus.get(), nullptr) > 0) continue;
        // A desktop that ends takes everything with it. What only the session lost, the person has closed.
        if (closed && !dismissed && !(dismissed = has_compositor(bus.get()))) bus = nullptr, closed = false;
        if (bus && !pointing.empty() && (ending || elapsed(pointed) >= pointing_rests))
            tell(std::exchange(pointing, {}), "Stop", "");
        // Programs on Wayland repeat a key by themselves, also one whose release is late. The peer's keyboard repeats
        // by pressing again.
        if (bus && newest && elapsed(pressed) >= let_go_after) act(KeyStep{newest, false});
    }

    // Without waiting for an answer: 1000 of them would take their time.
    template <class... Arguments>
    void tell(const std::string& session, const char* method, const char* types, Arguments... arguments) {
        sd_bus_message* made = nullptr;
        int done = sd_bus_message_new_method_call(bus.get(), &made, remote, session.c_str(), of_remote, method);
        const Message message(made);
        if (done >= 0) done = sd_bus_message_append(made, types, arguments...);
        if (done >= 0) done = sd_bus_message_set_expect_reply(made, 0);
        if (done >= 0) done = sd_bus_send(bus.get(), made, nullptr);
        if (done < 0) refused = done;
    }
    // Whether the compositor has taken all that was told to the session.
    bool taken(const std::string& session) {
        return !std::exchange(refused, 0) &&
               call(bus.get(), remote, session, "org.freedesktop.DBus.Properties", "Get", "ss", of_remote, "SessionId");
    }

    Result<std::string> new_session() {
        const auto made = call(bus.get(), remote, "/org/gnome/Mutter/RemoteDesktop", remote, "CreateSession");
        if (!made) return std::unexpected(made.error());
        const char* path = "";
        sd_bus_message_read(made->get(), "o", &path);
        return path;
    }

    bool ready() {
        if (bus && !hand.empty()) return true;
        if (elapsed(tried) < open_again) return false;
        tried = Clock::now();
        hand.clear(), pointing.clear();
        ending = false;
        codes.clear();
        newest = 0;
        bus = connect();
        if (!bus) return false;
        sd_bus_match_signal(bus.get(), nullptr, remote, nullptr, of_remote, "Closed", on_closed, this);
        sd_bus_match_signal(bus.get(), nullptr, monitors, nullptr, monitors, "MonitorsChanged", on_monitors, this);
        sd_bus_match_signal(bus.get(), nullptr, sessions, nullptr, "org.gnome.SessionManager.ClientPrivate",
                            "EndSession", on_ending, this);
        const auto session = new_session();
        if (!session || !call(bus.get(), remote, *session, of_remote, "Start")) return false;
        hand = *session;
        tell(hand, "NotifyPointerMotionRelative", "dd", 0.0, 0.0);
        for (int pressed : {1, 0}) tell(hand, "NotifyKeyboardKeycode", "ub", KEY_UNKNOWN, pressed);
        constexpr std::uint32_t from_going_idle = 8;
        (void)call(bus.get(), sessions, "/org/gnome/SessionManager", sessions, "Inhibit", "susu", "q-service", 0,
                   "remote session", from_going_idle);
        if (!taken(hand)) return false;
        std::this_thread::sleep_for(new_devices);
        return true;
    }

    void take_layout() {
        const auto in_use = layout_in_use();
        if (elapsed(layout_taken) < layout_lasts && in_use.value_or(group) == group) return;
        layout_taken = Clock::now();
        const auto display = x11::open_xlib();  // an older one would not notice
        if (!display) return;
        keys = Keys(display.get(), XkbUseCoreKbd);
        XkbStateRec layout{};
        // The display hears of another layout only while one of its windows has the keyboard.
        if (in_use)
            group = *in_use;
        else if (XkbGetState(display.get(), XkbUseCoreKbd, &layout) == Success)
            group = layout.group;
        const int point = keys.code(0x6e, group);
        const bool comma = point && XkbKeycodeToKeysym(display.get(), point, group, 1) == XK_KP_Separator;
        pad_point = comma ? XK_comma : XK_period;
    }

    bool ready_to_point() {
        pointed = Clock::now();
        if (!pointing.empty()) return true;
        if (ending) return false;
        const auto session = new_session();
        if (!session) return false;
        char* id = nullptr;
        sd_bus_get_property_string(bus.get(), remote, session->c_str(), of_remote, "SessionId", nullptr, &id);
        const std::unique_ptr<char, decltype(&free)> owned(id, free);
        const auto cast = call(bus.get(), pictures, "/org/gnome/Mutter/ScreenCast", pictures, "CreateSession", "a{sv}",
                               1, "remote-desktop-session-id", "s", id ? id : "");
        if (!cast) return false;
        const char* path = "";
        sd_bus_message_read(cast->get(), "o", &path);
        screens.clear();
        desktop = {};
        place.reset();
        for (const auto& output : outputs(bus.get())) {
            const auto stream =
                call(bus.get(), pictures, path, of_pictures, "RecordMonitor", "sa{sv}", output.connector.c_str(), 0);
            if (!stream) return false;
            const char* name = "";
            sd_bus_message_read(stream->get(), "o", &name);
            desktop = around(desktop, output.area);
            screens.push_back({output, name});
        }
        if (!call(bus.get(), remote, *session, of_remote, "Start")) return false;
        pointing = *session;
        return true;
    }

    void act(const PointerStep& step) {
        auto pixel = [](int fraction, int size) { return (fraction * (size - 1) + 32767) / 65535; };
        if (!ready_to_point()) return;
        const int x = desktop.x + pixel(step.x, desktop.width), y = desktop.y + pixel(step.y, desktop.height);
        // Qt's programs on the guest display miss the first turn of the wheel after each move.
        const bool is_there = step.wheel && place == std::pair(x, y);
        place = {x, y};
        for (const auto& [output, stream] : screens) {
            if (is_there || overlap(output.area, {x, y, 1, 1}).empty()) continue;
            const auto go = [&](int down) {
                tell(pointing, "NotifyPointerMotionAbsolute", "sdd", stream.c_str(),
                     (x - output.area.x) * output.density, down * output.density);
            };
            const int down = y - output.area.y;
            // Beside its panel GNOME stops a pointer at the border between two monitors: it slides down there, and is
            // let through by the next move.
            if (std::exchange(monitor, output.connector) != output.connector && screens.size() > 1)
                go(std::max(down, below_panel));
            go(down);
        }
        constexpr int notch = 120, vertical = 0;
        wheel += step.wheel;
        if (const int notches = wheel / notch) tell(hand, "NotifyPointerAxisDiscrete", "ui", vertical, -notches);
        wheel %= notch;
        constexpr int buttons[] = {0, BTN_LEFT, BTN_RIGHT, BTN_MIDDLE};
        if (step.button >= 1 && step.button <= 3)
            tell(hand, "NotifyPointerButton", "ib", buttons[step.button], int(step.down));
    }
    void act(const KeyStep& step) {
        const auto held = codes.find(step.key);
        if (step.down && held != codes.end() && !repeats(step.key)) return;
        if (step.down && (step.key == left_ctrl || step.key == right_alt)) {
            take_layout();
            const bool alt_gr = keys.has_alt_gr(group);
            if (alt_gr && step.key == right_alt) act(KeyStep{left_ctrl, false});
            if (alt_gr && step.key == left_ctrl && codes.contains(right_alt)) return;
        }
        if (step.down && repeats(step.key))
            newest = step.key, pressed = Clock::now();
        else if (step.key == newest)
            newest = 0;
        if (!step.down && held == codes.end()) return;
        if (held == codes.end()) take_layout();
        const int code = held == codes.end() ? keys.code(step.key, group) - first_key : held->second;
        if (code <= 0 || code >= KEY_CNT) return;
        // A digit of the numeric pad is meant as one, also while NumLock is off here, which is not told.
        std::uint32_t meant = step.key == 0x6e ? pad_point : 0;
        if (step.key >= 0x60 && step.key <= 0x69) meant = XK_0 + step.key - 0x60;
        const auto send = [&](int pressed) {
            meant ? tell(hand, "NotifyKeyboardKeysym", "ub", meant, pressed)
                  : tell(hand, "NotifyKeyboardKeycode", "ub", code, pressed);
        };
        // A second press does nothing, but the peer's keyboard repeats by pressing again.
        if (step.down && held != codes.end()) send(false);
        send(step.down);
        if (step.down)
            codes[step.key] = code;
        else
            codes.erase(step.key);
    }
};

namespace {
struct Current {
    std::mutex lock;
    std::weak_ptr<Visit> visit;
};
Current& current() {
    static Current& only = *new Current;  // threads may still ask while the process ends
    return only;
}
}  // namespace

std::shared_ptr<Visit> Visit::join() {
    const std::lock_guard guard(current().lock);
    auto visit = current().visit.lock();
    if (!visit) current().visit = visit = std::shared_ptr<Visit>(new Visit);
    return visit;
}

bool dismissed() {
    std::unique_lock guard(current().lock);
    const auto visit = current().visit.lock();
    guard.unlock();
    if (!visit) return false;
    visit->act({});  // its answer comes after all that the compositor said before
    return visit->dismissed();
}

Visit::Visit() : state_(std::make_unique<State>()) { state_->ready(); }
Visit::~Visit() = default;

bool Visit::dismissed() {
    const std::lock_guard guard(state_->lock);
    state_->hear();
    return state_->dismissed;
}

Injected Visit::act(std::span<const InputStep> steps) {
    auto& state = *state_;
    const std::lock_guard guard(state.lock);
    state.hear();
    if (state.dismissed) return {0, denied};
    if (!state.ready()) return {0, missing};
    for (const auto& step : steps) std::visit([&](const auto& one) { state.act(one); }, step);
    if (state.taken(state.hand)) return {steps.size(), 0};
    return {0, gone};
}

}  // namespace qz::platform::gnome
