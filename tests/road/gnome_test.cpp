// Debian's own desktop, GNOME on Wayland, without a screen. "./test wayland" installs one where there is none.
#include <gmock/gmock.h>

#include "support/installed.h"

using namespace qz;

namespace {

constexpr int width = 1280, height = 800;

class Gnome {
public:
    explicit Gnome(const test::Installed& pc) : pc_(pc) {
        const std::string folder = "/run/user/" + std::to_string(pc.anna);
        pc.visit([&] {
            std::filesystem::create_directories(folder);
            std::filesystem::permissions(folder, std::filesystem::perms::owner_all);
            if (chown(folder.c_str(), pc.anna, pc.anna)) std::abort();
        });
        environment_ = {"PATH=/usr/bin:/bin",
                        "HOME=/home/anna",
                        "USER=anna",
                        "LANG=C.UTF-8",
                        "XDG_RUNTIME_DIR=" + folder,
                        "DBUS_SESSION_BUS_ADDRESS=unix:path=" + folder + "/bus",
                        "DBUS_SYSTEM_BUS_ADDRESS=unix:path=" + folder + "/bus",  // it needs some answer
                        "XDG_SESSION_TYPE=wayland",
                        "XDG_CURRENT_DESKTOP=GNOME"};
        start("dbus-daemon --session --nofork --nopidfile --address=unix:path=" + folder + "/bus");
        const auto comes = [&](const char* socket) {
            return test::soon([&] { return pc.added().contains(folder + socket); });
        };
        comes("/bus");
        start("pipewire");
        comes("/pipewire-0");
        start("wireplumber -c policy.conf");
        start(fmt::format("gnome-shell --wayland --headless --virtual-monitor {}x{} >~/log 2>&1", width, height));
        // It names the display of older programs to those that it starts itself.
        test::soon([&] { return !pc.running("Xwayland").empty() && !arguments_of_display().empty(); }, 60s);
        const auto words = arguments_of_display();
        const auto key = std::ranges::find(words, "-auth");
        if (words.size() < 2 || key == words.end()) return;
        test::write_text(key_.path() / "key", pc.read(key[1]));
        display_ = words[1];
        environment_.insert(environment_.end(), {"XDG_SESSION_ID=2", "DISPLAY=" + words[1], "XAUTHORITY=" + key[1]});
        start("sleep 1000");  // a program of hers, by which the service finds all this
    }
    ~Gnome() {
        if (testing::Test::HasFailure() || !runs()) std::cerr << "the desktop's log:\n" << pc_.read("/home/anna/log");
        for (auto& program : programs_) test::end_program(program);
    }
    bool runs() const { return !display_.empty(); }

    // What `work` makes there uses the display for older programs.
    auto visit(auto work) const {
        const test::ScratchVariable display("DISPLAY", display_), key("XAUTHORITY", key_.path() / "key");
        return work();
    }

private:
    void start(const std::string& line) { programs_.push_back(pc_.start(environment_, line, pc_.anna)); }
    std::vector<std::string> arguments_of_display() const {
        const auto running = pc_.running("Xwayland");
        std::vector<std::string> words;
        if (running.empty()) return words;
        std::ifstream file(fmt::format("/proc/{}/cmdline", running.front()));
        for (std::string word; std::getline(file, word, '\0');) words.push_back(word);
        return words;
    }

    const test::Installed& pc_;
    const test::ScratchDir key_;
    std::vector<std::string> environment_;
    std::vector<platform::Child> programs_;
    std::string display_;
};

// A program that fills the screen with a colour, and has the keyboard.
struct FullScreen {
    test::Visitor display;
    const xcb_window_t window = xcb_generate_id(display);

    explicit FullScreen(std::uint32_t colour) {
        const std::uint32_t values[] = {colour, XCB_EVENT_MASK_KEY_PRESS};
        xcb_create_window(display, XCB_COPY_FROM_PARENT, window, display.root(), 0, 0, width, height, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL | XCB_CW_EVENT_MASK,
                          values);
        const auto link = platform::x11::shared();
        const auto full = link->atom("_NET_WM_STATE_FULLSCREEN");
        xcb_change_property(display, XCB_PROP_MODE_REPLACE, window, link->atom("_NET_WM_STATE"), XCB_ATOM_ATOM, 32, 1,
                            &full);
        xcb_map_window(display, window);
        display.settle();
    }
    bool gets_key(std::uint8_t key) {
        while (platform::x11::Owned<xcb_generic_event_t> event{xcb_poll_for_event(display)})
            if ((event->response_type & 127) == XCB_KEY_PRESS &&
                reinterpret_cast<xcb_key_press_event_t*>(event.get())->detail == key)
                return true;
        return false;
    }
};

void press(test::Window& admin, std::uint16_t key) {
    for (const bool down : {true, false}) admin.send(command::Input{proto::input::Key{key, down}});
}

// The orange sign in GNOME's panel, which says that somebody watches: in 1/65535 of the screen.
std::optional<std::pair<std::uint16_t, std::uint16_t>> find_sign(test::Window& admin) {
    const auto picture = admin.wait_picture(2s);
    std::uint64_t x = 0, y = 0, count = 0;
    for (std::uint32_t row = 0; picture && row < 32; ++row)
        for (std::uint32_t column = 0; column < picture->width; ++column) {
            const auto* pixel = picture->pixels->data() + 4 * (row * picture->width + column);
            if (pixel[0] < 70 && pixel[1] > 110 && pixel[1] < 190 && pixel[2] > 170) x += column, y += row, ++count;
        }
    if (count < 100) return {};
    return std::pair(std::uint16_t(x / count * 65535 / width), std::uint16_t(y / count * 65535 / height));
}

TEST(Gnome, IsSeenAndSteeredUntilThePersonClicksOnItsSign) {
    if (std::system("command -v gnome-shell >/dev/null")) GTEST_SKIP() << "no GNOME here: ./test wayland installs one";
    if (!test::Installed::possible()) GTEST_SKIP() << "needs root, and a system that allows namespaces";
    test::Logind logind;
    const test::Installed pc;
    logind.sign_in("2", pc.anna, "anna");
    const Gnome gnome(pc);
    if (!gnome.runs()) GTEST_SKIP() << "GNOME doesn't start here";
    const test::Service specialist;
    const auto admin = specialist.window(Role::Admin);
    ASSERT_TRUE(pc.run_window(pc.anna, "SetAccessPassword \"open sesame\"\nwait Notice\n"));
    test::enter(*admin, pc.address());

    constexpr std::uint16_t super = 0x5b;
    press(*admin, super);  // after signing in it shows an overview
    auto program = gnome.visit([] { return std::make_unique<FullScreen>(0x20c040); });
    EXPECT_TRUE(test::sees(*admin, 0x20c040));
    EXPECT_TRUE(test::soon([&] {
        press(*admin, 'A');
        return program->gets_key(38);
    }));
    program.reset();

    std::optional<std::pair<std::uint16_t, std::uint16_t>> sign;
    ASSERT_TRUE(test::soon([&] { return (sign = find_sign(*admin)).has_value(); }));
    for (const bool down : {true, false})
        admin->send(command::Input{proto::input::Button{1, down, sign->first, sign->second}});
    EXPECT_TRUE(admin->wait<event::SessionClosed>());
}

}  // namespace
