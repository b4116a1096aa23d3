// A long day: random input and calls while processes are killed, programs come and go, and the servers vanish for a
// moment. QZ_DAY_SECONDS makes it longer, QZ_DAY_SEED another one.
#include <fstream>
#include <random>

#include "road/people.h"
#include "support/client.h"
#include "support/gnome.h"

using namespace testing;
using namespace qz;
using test::soon;

namespace {

namespace input = proto::input;

constexpr auto password = "open sesame";

unsigned number_from(const char* variable, unsigned otherwise) {
    const auto text = platform::variable(variable);
    return text ? unsigned(std::atoi(text->c_str())) : otherwise;
}

// What a process holds.
struct Holdings {
    long files = 0, threads = 0, kilobytes = 0;
};
Holdings holdings(std::uint32_t process) {
    const auto folder = fmt::format("/proc/{}/", process);
    Holdings found;
    found.files = std::ranges::distance(std::filesystem::directory_iterator(folder + "fd"));
    std::ifstream status(folder + "status");
    for (std::string line; std::getline(status, line);) {
        std::sscanf(line.c_str(), "Threads: %ld", &found.threads);
        std::sscanf(line.c_str(), "VmRSS: %ld", &found.kilobytes);
    }
    return found;
}

class Day : test::People {
public:
    explicit Day(const std::string& display = {}) : People(road(), display) {
        // The service is started again by the test alone.
        create_directory(pc.folder / "program");
        copy_file(platform::own_image().parent_path() / "q-zandrel-client", pc.folder / "program/q-zandrel-client");
        open_window();
    }

    void last() {
        const auto length = std::chrono::seconds(number_from("QZ_DAY_SECONDS", 15));
        const auto kinds = std::size(troubles) - (road_ != test::Road::direct || length < 5min);
        if (road_ == test::Road::direct) servers().tell("lose 0");  // sessions get roads that can be cut
        set_password(password);
        call();
        for (const auto end = Clock::now() + length; Clock::now() < end && !Test::HasFailure();) {
            for (int i = 0; i < 40; ++i) input();
            for (int i = 0; i < 10; ++i) use_window();
            const auto& [what, happens] = troubles[random_() % kinds];
            SCOPED_TRACE(what);
            std::cout << what << std::endl;
            (this->*happens)();
            EXPECT_TRUE(sees_new()) << "in session " << session_;
            EXPECT_TRUE(window_shows_sessions(1)) << window_->state();
        }
        hang_up();
    }

private:
    bool sees_new() {
        // Far from the last colour, of which a picture may still wait.
        colour_ = (std::uint32_t(random_()) & 0x3f3f3f) | (~colour_ & 0x808080);
        show(colour_);
        return sees(colour_);
    }
    void input() {
        // Below GNOME's panel: its menus would hide the screen, and its sign for visitors ends the session.
        const auto x = std::uint16_t(random_()), y = std::uint16_t(4000 + random_() % 61000);
        const bool down = random_() % 2;
        switch (random_() % 4) {
            case 0:
                return admin->send(command::Input{input::PointerMove{x, y}});
            case 1:
                return admin->send(command::Input{input::Button{std::uint8_t(1 + random_() % 3), down, x, y}});
            case 2:
                return admin->send(command::Input{input::Wheel{std::int16_t(down ? 120 : -120), x, y}});
            default:
                return admin->send(command::Input{input::Key{std::uint16_t('A' + random_() % 26), down}});
        }
    }

    void open_window() {
        window_ = std::make_unique<test::Client>(pc, std::vector<std::string>(),
                                                 std::vector<std::string>{"DBUS_SESSION_BUS_ADDRESS=unix:path=/none"},
                                                 pc.folder / "program");
        ASSERT_TRUE(soon([&] { return has_window_of("q-zandrel-client"); }));
        EXPECT_EQ(window_->state()["visible"], true);  // nor does it come forward any more: the next colour covers it
    }
    // Nothing that changes who may do what.
    void use_window() {
        constexpr const char* ways[] = {
            "press home", "press settings", "press theme",  "press news",    "press Копировать номер",
            "focus chat", "text Здесь?",    "press send",   "key ArrowDown", "key Tab",
            "key Escape", "ctrl V",         "move 200 300", "move 100 600",  "scroll 200 300 0 -5",
            "press back", "press about",    "press Доступ", "press Файлы",   "scroll 200 300 0 5",
        };
        window_->command(ways[random_() % std::size(ways)]);
    }
    bool window_shows_sessions(int count) {
        return soon([&] {
            const auto state = window_->state();
            return state["online"] == true && state["live"] == count;
        });
    }

    // Whom the person has sent away has to ask, unless it may have been his own click.
    void call(bool may_have_to_ask = false) {
        std::optional<event::SeatStatus> open;
        // A PC that has lost its servers takes some seconds to find them again.
        ASSERT_TRUE(soon([&] {
            admin->send(command::Connect{address()});
            open = admin->wait<event::SeatStatus>([](const auto& status) { return status.needs_password; }, 2s);
            return open.has_value();
        }));
        session_ = open->session;
        admin->send(command::Access{session_, SecretText(password)});
        if (may_have_to_ask &&
            person->wait<event::ConsentRequest>([&](const auto& request) { return request.session == session_; }, 3s)) {
            std::this_thread::sleep_for(1100ms);  // what the specialist's hand has just done might have allowed it
            person->send(command::ConsentReply{session_, true});
        }
        EXPECT_TRUE(sees_new());
    }
    void hang_up() {
        admin->send(command::Hangup{session_});
        ended();
    }
    void ended() {
        EXPECT_TRUE(admin->wait<event::SessionClosed>([&](const auto& closed) { return closed.session == session_; }));
        EXPECT_TRUE(window_shows_sessions(0)) << window_->state();
        EXPECT_TRUE(soon([&] { return held() == 0; })) << held() << " keys and buttons stay down";
        compare(pc.process(), pc_before_);
        compare(specialist.process(), specialist_before_);
        compare(window_->program().id(), window_before_);
    }
    // Between calls a program holds about what it held after the first one.
    void compare(std::uint32_t program, std::optional<Holdings>& before) {
        Holdings now;
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
        constexpr auto more = 10'000'000;  // it keeps what was freed for a while
#else
        constexpr auto more = 60'000;
#endif
        const bool less = soon([&] {
            now = holdings(program);
            return !before || (now.files <= before->files + 8 && now.threads <= before->threads + 8 &&
                               now.kilobytes <= before->kilobytes + more);
        });
        EXPECT_TRUE(less) << fmt::format("{} files, {} threads, {} kB; before {}, {}, {}", now.files, now.threads,
                                         now.kilobytes, before->files, before->threads, before->kilobytes);
        if (!before) before = now;
    }

    void call_again() {
        hang_up();
        call();
    }
    void end_in_window() {
        window_->command("key Escape");
        window_->command("press home");
        ASSERT_TRUE(window_->find_and_press("end")) << window_->state();
        ended();
        call(true);
    }
    void lose_window() {
        window_.reset();
        ASSERT_TRUE(soon([&] { return !has_window_of("q-zandrel-client"); }));
        window_before_.reset();
        open_window();
    }
    void lose_desktop_helper() { kill_helper(pc, "--desktop"); }
    void lose_clipboard_helper() { kill_helper(random_() % 2 ? pc : specialist, "--clipboard"); }
    void kill_helper(const test::Service& service, std::string_view kind) {
        for (const auto& process : platform::processes())
            if (process.parent == service.process() &&
                test::read_text(fmt::format("/proc/{}/cmdline", process.id)).contains(kind))
                if (const auto helper = platform::Process::hold(process.id)) (void)helper->kill();
    }
    void reopen_programs() {
        admin = specialist.window(Role::Admin);
        person = pc.window(Role::Client);
    }
    void lose_servers() {
        if (road_ == test::Road::lan) return;
        servers().tell("stop");
        EXPECT_TRUE(sees_new());
        servers().tell("start");
    }
    void lose_line_for_long() {
        servers().tell("stop");
        servers().tell("lose 1");
        EXPECT_TRUE(told(*admin, "Связь с тем ПК прервалась"));
        std::this_thread::sleep_for(50s);
        servers().tell("lose 0");
        servers().tell("start");
        EXPECT_TRUE(told(*admin, "Путь: прямой"));
    }
    void restart_specialist() {
        specialist.kill();
        person->send(command::Hangup{session_});  // only three places are there for others, and this one is dead
        specialist.start();
        specialist_before_.reset();
        admin = specialist.window(Role::Admin);
        call(true);
    }
    void restart_pc() {
        pc.kill();
        pc.start();
        EXPECT_TRUE(soon([&] { return held() == 0; })) << held() << " keys and buttons stay down";
        pc_before_.reset();
        person = pc.window(Role::Client);
        admin->send(command::Hangup{session_});
        call();
    }

    struct Trouble {
        const char* what;
        void (Day::*happens)();
    };
    static constexpr Trouble troubles[] = {
        {"a new call", &Day::call_again},
        {"the person ends the session", &Day::end_in_window},
        {"the window is killed", &Day::lose_window},
        {"the desktop helper is killed", &Day::lose_desktop_helper},
        {"a clipboard helper is killed", &Day::lose_clipboard_helper},
        {"the programs are closed and opened", &Day::reopen_programs},
        {"the servers are away", &Day::lose_servers},
        {"the specialist's service is killed", &Day::restart_specialist},
        {"the PC's service is killed", &Day::restart_pc},
        {"the line is away for long", &Day::lose_line_for_long},  // on long days only
    };

    static unsigned seed() { return number_from("QZ_DAY_SEED", 1); }
    static test::Road road() { return test::Road(seed() % 3); }

    const test::Road road_ = road();
    std::minstd_rand random_{seed()};
    std::uint32_t colour_ = 0;
    std::string session_;
    std::unique_ptr<test::Client> window_;
    std::optional<Holdings> pc_before_, specialist_before_, window_before_;
};

TEST(LongDay, NothingIsLostOrLeftBehind) { Day().last(); }

TEST(Gnome, LosesNothingOnALongDay) {
    if (!test::Gnome::installed()) GTEST_SKIP() << "no GNOME here: ./test wayland installs one";
    const test::Gnome gnome(test::PersonsScreen::width, test::PersonsScreen::height);
    if (!gnome.runs()) GTEST_SKIP() << "GNOME doesn't start here";
    gnome.visit([&] { Day(gnome.display()).last(); });
}

}  // namespace
