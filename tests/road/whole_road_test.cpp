// All that a person and a specialist do with a PC, from the installation to the removal.
#include "platform/program_version.h"
#include "road/pc.h"
#include "road/work.h"
#include "support/sign.h"

using namespace testing;
using namespace qz;
using test::soon;

namespace {

constexpr std::string_view client = "q-zandrel-client", newer = "0.72a25";
constexpr auto downloaded = "/home/anna/q-zandrel-client", installed = "/opt/Q-Zandrel/q-zandrel-client";

// The client of the next release: it and what it carries say so, and are signed.
void make_newer_client(const std::filesystem::path& file) {
    // The new version must be as long as the current one, because it is written over it inside a
    // finished binary: a longer or shorter text would shift everything behind it.
    static_assert(newer.size() == product::version.size());
    const auto renew = [](std::string& program) {
        // The search resumes at the place just overwritten, so `newer` must differ from the
        // current version; an equal text would be found there again without end.
        for (std::size_t at = 0; (at = program.find(product::version, at)) != program.npos;)
            program.replace(at, newer.size(), newer);
    };
    const auto programs = platform::own_image().parent_path();
    ASSERT_EQ(
        std::system(fmt::format("llvm-strip-19 -o '{}' '{}'", file.native(), (programs / client).native()).c_str()), 0);
    auto program = test::read_text(file);
    renew(program);
    // The copy has no bound of its own, so the key file must hold no more than the 32 bytes of the
    // seed.
    ByteArray<32> seed;
    std::ranges::copy(test::trust_file("release.ed25519.key"), seed.begin());
    // A carried program ends in a 64-byte signature, which no longer fits once the version inside
    // has changed. The separate file is renewed just as the client was, so its bytes, old
    // signature included, can be found in the client at `at`. Everything but the last 64 bytes is
    // signed anew, and the result lands at `at + content`. The client must therefore be renewed
    // before this loop.
    for (const auto* name : {"q-service", "q-service-manager", "q-clipboard-keeper"}) {
        auto carried = test::read_text(programs.parent_path() / "carried" / name);
        renew(carried);
        const auto content = carried.size() - 64, at = program.find(carried);
        const auto signature = test::Signer(seed).sign(as_bytes(carried).first(content));
        program.replace(at + content, signature.size(), as_text(signature));
    }
    test::write_text(file, program);
}

struct WholeRoad : Test {
    // Empty where the machine can't provide them, and then SetUp skips the test. Members are
    // destroyed in reverse order, so the window and the logon go before the PC, and the networks
    // it was built on go last.
    const std::optional<std::array<test::Network, 2>> networks =
        test::Machine::possible() ? test::cabled_networks() : std::nullopt;
    const platform::Path programs = platform::own_image().parent_path();
    const test::ScratchDir releases;
    const test::ScratchVariable offered{"QZ_RELEASES", releases.path()};
    std::optional<test::Pc> pc;
    std::set<std::string> untouched;  // the PC's files before the installation
    std::optional<test::Logon> anna;
    std::unique_ptr<test::Client> window;
    std::string number;

    void SetUp() override {
        if (!networks) GTEST_SKIP() << "needs root and networks of its own";
        pc.emplace(networks->data());
        pc->machine.visit([&] { copy_file(programs / client, downloaded); });
        // Taken after the download is copied, so that the downloaded client counts as having been
        // there before and may stay after the removal.
        untouched = pc->machine.added();
        anna.emplace(*pc, "2", pc->machine.anna, "anna");
        window = anna->open_window(downloaded);
        press({"Я ознакомился с лицензионным соглашением и принимаю его условия", "accept"});
    }
    // Presses in the given order and stops at the first button that fails. The assertion leaves
    // only this function, so a caller that must not go on has to check for a fatal failure itself.
    void press(std::initializer_list<const char*> buttons) const {
        for (const char* button : buttons)
            ASSERT_TRUE(window->find_and_press(button)) << button << ": " << window->state();
    }

    void install_by_the_button() {
        const auto& machine = pc->machine;
        ASSERT_TRUE(soon([&] { return window->offers("install"); })) << window->state();
        window->press("install");
        ASSERT_TRUE(soon([&] { return machine.log().contains("окно q-zandrel-client создано после установки"); }, 60s))
            << window->state();
        // Hers becomes the installed one too. The first of them stays.
        ASSERT_TRUE(soon([&] {
            // The size is compared first, so `windows[0]` is read only when it exists. A process
            // that ends between the listing and the reading sets `gone` and gives an empty path,
            // which means another try instead of an exception.
            const auto windows = machine.running(client);
            std::error_code gone;
            return windows.size() == 1 &&
                   std::filesystem::read_symlink(fmt::format("/proc/{}/exe", windows[0]), gone) == installed;
        }));
        // The window that the installation opened was not started by the test. It is ended, and
        // only when no client runs any more does the test open one of its own, which the later
        // steps then press.
        machine.signal(SIGTERM, client);
        ASSERT_TRUE(soon([&] { return machine.running(client).empty(); }));
        window = anna->open_window();
    }
    // Unlike the installation by the button, this leaves `window` as SetUp opened it, and the
    // later steps go on with that one.
    void install_in_a_terminal() const { ASSERT_TRUE(pc->run(std::string(downloaded) + " --install-service")); }
    void copy_number() {
        press({"wizard-next", "wizard-next", "wizard-next", "Копировать номер"});
        // A clipboard without text gives an empty number and no failure here; it would show only
        // when the specialist tries to connect.
        number = anna->screen.clipboard()->text(100).value_or("");
    }

    // The specialist calls, and the person allows it. Returns the session.
    std::string let_in() {
        // Needs `number`, so copy_number comes first. The checks here are EXPECT because ASSERT
        // can't be used in a function that returns a value; without a status the session is an
        // empty string.
        pc->admin->send(command::Connect{number});
        EXPECT_TRUE(window->find_and_press("allow")) << window->state();
        const auto session = pc->admin->wait<event::SeatStatus>();
        return session ? session->session : "";
    }
    // Give a colour other than the one shown last: otherwise a picture left from before a break
    // would pass as a fresh one.
    bool sees(std::uint32_t colour) {
        anna->screen.show(colour);
        return test::sees(*pc->admin, colour);
    }
    // The content of a file that the person got.
    auto received() const {
        // The file is read when the returned function is called, not when it is made, so it can be
        // handed over before the transfer starts. It keeps `this` and must not outlive the
        // fixture.
        return [this](const std::string& name) { return pc->machine.read("/var/lib/Q-Zandrel/incoming/" + name); };
    }
    void offer_newer_release() const {
        // The client has to be in place first, since the script is given its path. It lies in the
        // folder that QZ_RELEASES names.
        make_newer_client(releases / "client");
        ASSERT_EQ(std::system(fmt::format("'{0}/../scripts/sign-release.sh' '{1}/client' {2} '{1}' client '{0}/trust'",
                                          programs.parent_path().native(), releases.path().native(), newer)
                                  .c_str()),
                  0);
    }
};

TEST_F(WholeRoad, FromTheInstallationToTheRemoval) {
    ASSERT_NO_FATAL_FAILURE(install_by_the_button());
    ASSERT_NO_FATAL_FAILURE(copy_number());
    auto& admin = *pc->admin;
    auto& screen = anna->screen;
    const auto session = let_in();
    ASSERT_NO_FATAL_FAILURE(sees_points_and_types(admin, screen));
    copies_text(pc->specialist, screen);
    sends_file(admin, pc->specialist, received());
    runs_command(admin, session, [&](const auto&) { ASSERT_TRUE(window->find_and_press("terminal-allow")); });
    admin.send(command::ChatSend{"Готово"});
    EXPECT_TRUE(soon([&] { return window->state()["chat"] == "Готово"; }));
    ASSERT_TRUE(window->find_and_press("end"));
    EXPECT_TRUE(admin.wait<event::SessionClosed>());

    ASSERT_NO_FATAL_FAILURE(offer_newer_release());
    window.reset();
    // The old window must be gone from the screen before the next start, or the checks below could
    // take it for the new one.
    EXPECT_TRUE(soon([&] { return !screen.has_window_of(client); }));
    window = anna->open_window();  // and nobody touches it
    // The program just opened has to end by itself. Only then does a window on the screen show
    // that another process has taken its place.
    EXPECT_TRUE(window->program().wait(60s));
    EXPECT_TRUE(soon([&] { return screen.has_window_of(client); }));
    pc->machine.visit([] { EXPECT_EQ(platform::program_version("/opt/Q-Zandrel/q-zandrel-client"), newer); });

    EXPECT_TRUE(pc->run("touch /var/lib/Q-Zandrel/updates-machine-v1/fetched"));  // the next update waits for its time
    EXPECT_TRUE(pc->run("/opt/Q-Zandrel/q-service remove --quiet"));
    EXPECT_TRUE(soon([&] { return !screen.has_window_of(client); }));
    // For example, incoming/отчёт.txt under /var/lib/Q-Zandrel may stay by the second condition,
    // while updates-machine-v1/fetched, touched above, matches none of them and must have been
    // removed.
    for (const auto& file : pc->machine.added())
        EXPECT_TRUE(untouched.contains(file) ||
                    (file.starts_with("/var/lib/Q-Zandrel/") && !file.contains("updates-machine-v1/")) ||
                    file.starts_with("/var/lib/q-zandrel-records/") || file.starts_with("/run/") ||
                    file.starts_with("/home/anna/.local/share/"))
            << file;
}

// After each break a new colour has to reach the specialist without a new call. `let_in` is
// repeated only at the end, because by then the person has ended the session.
TEST_F(WholeRoad, NobodyHasToMendWhatBadLuckBreaks) {
    ASSERT_NO_FATAL_FAILURE(install_in_a_terminal());
    ASSERT_NO_FATAL_FAILURE(copy_number());
    auto& admin = *pc->admin;
    const auto& machine = pc->machine;
    constexpr std::uint32_t red = 0xd02020, green = 0x20d020, blue = 0x2030d0;
    const auto cable = [&](const char* how) {
        networks->front().run([&] { return std::system(fmt::format("ip link set cable {}", how).c_str()); });
    };
    let_in();
    ASSERT_TRUE(sees(blue));
    pc->servers.tell("stop");
    // Seen while the servers are stopped: a running session must not depend on them.
    ASSERT_TRUE(sees(red));
    pc->servers.tell("start");
    EXPECT_TRUE(soon([&] { return window->state()["toast"] == "Связь с сервером восстановлена"; }));
    cable("down");
    std::this_thread::sleep_for(2s);
    cable("up");
    ASSERT_TRUE(sees(green));
    machine.signal(SIGSTOP);  // as when it sleeps
    std::this_thread::sleep_for(2s);
    machine.signal(SIGCONT);
    ASSERT_TRUE(sees(blue));

    // A full disk loses the file, and nothing else.
    pc->run("cat /dev/zero > /var/lib/everything");
    // The `cat` above stops only when it can't write any more, so its result is not checked,
    // unlike that of the `rm` below. This file has the same name as the one sends_file sends later
    // but other content, so remains of the failed transfer would show there.
    const auto file = pc->specialist.folder / "отчёт.txt";
    test::write_text(file, std::string(1 << 20, 'x'));
    admin.send(command::SendFile{file});
    ASSERT_TRUE(test::told(admin, "Файл отчёт.txt: на диске нет места"));
    ASSERT_TRUE(sees(red));
    ASSERT_TRUE(pc->run("rm /var/lib/everything"));
    sends_file(admin, pc->specialist, received());

    {
        test::Logon boris(*pc, "3", machine.boris, "boris");
        // He learns that somebody is watching.
        EXPECT_TRUE(soon([&] { return boris.screen.has_window_of(client); }));
        // Each try paints again and looks for only 2 seconds, so a window that covers the colour
        // costs one try and not the test. The specialist has not called again: the same session
        // has to follow whoever is at the screen.
        ASSERT_TRUE(soon([&] {  // it may still come forward
            boris.screen.show(green);
            return test::sees(admin, green, 2s);
        }));
        pc->logind.sign_out("3");
    }
    pc->logind.bring_to_screen("2");
    ASSERT_TRUE(sees(blue));

    // What the person ends stays ended, also where the specialist can't hear of it.
    cable("down");
    ASSERT_TRUE(window->find_and_press("end"));
    cable("up");
    EXPECT_TRUE(admin.wait<event::SessionClosed>());

    // Measured before the kill, so that the search covers only what is logged afterwards. The same
    // line from an earlier start would otherwise satisfy it at once.
    const auto known = machine.log().size();
    machine.signal(SIGKILL, "q-service");
    EXPECT_TRUE(soon([&] { return machine.log().find("окно Client принято", known) != std::string::npos; }));
    EXPECT_TRUE(soon([&] { return window->state()["online"] == true; }));
    // The number is still the one copied at the start, so the restarted service has to be
    // reachable under it.
    let_in();
    ASSERT_TRUE(sees(red));
}

}  // namespace
