// A service that was started with the PC, before anybody came: it works for whoever sits there.
#include <gmock/gmock.h>

#include "support/installed.h"

using namespace qz;

namespace {

// What somebody has on his display: a program of one colour.
struct Desktop {
    Desktop(const test::Installed& pc, const char* session, std::uint32_t user, std::uint32_t colour)
        : program(colour),
          logon(pc.start({std::string("XDG_SESSION_ID=") + session, "DISPLAY=" + display.name()}, "sleep 1000", user)) {
    }
    ~Desktop() { test::end_program(logon); }
    test::Display display{800, 600};
    test::Program program;
    platform::Child logon;
};

// What a command of the specialist prints that this person allows.
std::string printed_by_command(const test::Installed& pc, std::uint32_t person, test::Window& admin,
                               const std::string& session, const std::string& command) {
    namespace terminal = proto::terminal;
    const terminal::Id id{1, 2, 3};
    const auto answer = [&]<class Message>(const Message&, Clock::duration limit) {
        return admin.wait<event::TerminalOutput>(
            [](const auto& output) { return std::holds_alternative<Message>(output.message); }, limit);
    };
    admin.send(command::Terminal{session, terminal::Open{terminal::version, id}});
    // Until the request has arrived there is nothing to allow.
    const auto consent = fmt::format("TerminalConsent {} {} true\n", session, to_hex(id));
    if (!test::soon([&] { return pc.run_window(person, consent) && answer(terminal::Consent{}, 1s); }))
        return "no terminal";
    admin.send(command::Terminal{session, terminal::Run{id, 1, 0, command, 30'000, 1 << 10}});
    const auto output = answer(terminal::Output{}, 20s);
    return output ? std::string(as_text(std::get<terminal::Output>(output->message).data)) : "nothing";
}

TEST(AtBoot, TheSpecialistFollowsWhoeverIsAtTheScreen) {
    if (!test::Installed::possible()) GTEST_SKIP() << "needs root";
    test::Logind logind;
    const test::Installed pc;
    const test::Service specialist;
    const auto admin = specialist.window(Role::Admin);

    constexpr std::uint32_t red = 0xd03020, green = 0x20c040, blue = 0x3040d0, white = 0xf0f0f0;
    logind.sign_in("2", pc.anna, "anna");
    Desktop annas(pc, "2", pc.anna, red);
    ASSERT_TRUE(pc.run_window(pc.anna, "SetAccessPassword \"open sesame\"\nwait Notice\n"));
    // The password still counts when the service starts anew, also for the sign-in screen.
    pc.signal(SIGKILL, "q-service");
    ASSERT_TRUE(test::soon([&] { return pc.run_window(pc.anna, ""); }));

    const auto session = test::enter(*admin, pc.address());
    EXPECT_TRUE(test::sees(*admin, red));
    EXPECT_EQ(printed_by_command(pc, pc.anna, *admin, session, "id -un"), "anna\n");

    logind.lock("2", true);
    annas.program.fill(0, 0, 800, 600, blue, annas.program.window);
    EXPECT_TRUE(test::sees(*admin, blue));

    logind.sign_in("3", pc.boris, "boris");
    std::optional<Desktop> boriss(std::in_place, pc, "3", pc.boris, green);
    EXPECT_TRUE(test::sees(*admin, green));
    admin->send(command::Input{proto::input::Key{'A', true}});
    admin->send(command::Input{proto::input::Key{'A', false}});
    EXPECT_TRUE(test::soon([&] { return !boriss->program.seen().empty(); }));
    EXPECT_THAT(annas.program.seen(), testing::IsEmpty());

    logind.sign_out("3");
    boriss.reset();
    EXPECT_TRUE(test::sees(*admin, 0)) << "nobody's desktop";
    logind.show_sign_in_screen("c4", pc.greeter);
    const Desktop sign_in_screen(pc, "c4", pc.greeter, white);
    EXPECT_TRUE(test::sees(*admin, white));
    const auto helper = platform::Process::hold(pc.running("q-service").back());
    EXPECT_EQ(helper->user(), pc.greeter) << "GNOME's screen answers nobody else";
    logind.bring_to_screen("2");
    EXPECT_TRUE(test::sees(*admin, blue));
}

TEST(AtBoot, NobodyGetsMoreRightsThanThePersonAtTheScreen) {
    if (!test::Installed::possible()) GTEST_SKIP() << "needs root";
    test::Logind logind;
    const test::Installed pc;
    const test::Service specialist;
    const auto admin = specialist.window(Role::Admin);
    const auto succeeds = [&](const std::string& line, std::uint32_t user) {
        auto program = pc.start({}, line, user);
        return program.wait(20s) && program.exit_code() == 0;
    };
    logind.sign_in("3", pc.boris, "boris");
    const Desktop boriss(pc, "3", pc.boris, 0);
    logind.sign_in("2", pc.anna, "anna");
    const Desktop annas(pc, "2", pc.anna, 0);

    // Other accounts of the PC
    ASSERT_TRUE(pc.run_window(pc.anna, "SetAccessPassword \"open sesame\"\nwait Notice\n"));
    EXPECT_TRUE(pc.run_window(pc.boris, "SetAccessPassword \"another one\"\nwait Notice\n"));
    constexpr std::uint32_t nobody = 65534;
    EXPECT_FALSE(pc.run_window(nobody, "")) << "who is not logged on has no business here";

    // Who comes in by password
    test::enter(*admin, pc.address());
    admin->send(command::Pull{"C:\\etc\\shadow"});
    EXPECT_TRUE(test::told(*admin, "файл не открылся"));
    admin->send(command::DiskList{"C:\\home\\anna"});
    ASSERT_TRUE(admin->wait([](const ServiceEvent& event) {
        const auto* scoped = std::get_if<event::Scoped>(&event);
        return scoped && std::holds_alternative<event::DiskList>(*scoped->event);
    }));
    test::write_text(specialist.folder / "letter", "for Anna");
    admin->send(command::Put{specialist.folder / "letter", "C:\\home\\anna"});
    EXPECT_TRUE(test::told(*admin, "Положен: letter"));
    EXPECT_TRUE(succeeds("test -O /home/anna/letter", pc.anna));
    EXPECT_TRUE(succeeds("grep -q Anna /home/anna/letter", pc.anna));

    logind.sign_out("2");
    EXPECT_TRUE(test::soon([&] {
        admin->send(command::DiskList{"C:\\home\\anna"});
        return admin->wait([](const ServiceEvent& event) { return test::text_of(event).contains("нет активного"); }, 1s)
            .has_value();
    }));
    admin->send(command::SendFile{specialist.folder / "letter"});
    EXPECT_TRUE(test::told(*admin, "Файл ушёл: letter"));
    EXPECT_TRUE(succeeds("grep -q Anna /var/lib/Q-Zandrel/incoming/letter", pc.anna)) << "everybody there may read it";
}

TEST(AtBoot, TheClipboardIsThatOfThePersonAtTheScreen) {
    if (!test::Installed::possible()) GTEST_SKIP() << "needs root";
    test::Logind logind;
    const test::Installed pc;
    const test::Service specialist;
    const auto admin = specialist.window(Role::Admin);
    const auto clipboard_of = [](const Desktop& desktop) {
        const test::ScratchVariable display("DISPLAY", desktop.display.name());
        return std::make_unique<platform::Clipboard>();
    };
    const auto copy = [](platform::Clipboard& at, const platform::ClipboardContent& content) {
        return test::soon(
            [&] { return at.write(content, at.change(), [] { return true; }) == platform::Clipboard::Write::done; });
    };
    logind.sign_in("2", pc.anna, "anna");
    const Desktop annas(pc, "2", pc.anna, 0);
    const auto here = specialist.clipboard(), annas_own = clipboard_of(annas);
    ASSERT_TRUE(pc.run_window(pc.anna, "SetAccessPassword \"open sesame\"\nwait Notice\n"));
    test::enter(*admin, pc.address());

    EXPECT_TRUE(test::text_passes(*here, *annas_own, "for Anna"));
    EXPECT_TRUE(test::text_passes(*annas_own, *here, "from Anna"));
    auto letter = pc.start({}, "sh -c 'umask 77; echo private > /home/anna/letter'", pc.anna);
    ASSERT_TRUE(letter.wait(20s));
    ASSERT_TRUE(copy(*annas_own, {.files = {"/home/anna/letter"}}));
    std::vector<platform::Path> arrived;
    EXPECT_TRUE(test::soon([&] { return (arrived = here->files(1000).value_or(arrived)).size() == 1; }));
    EXPECT_EQ(test::read_text(arrived[0]), "private\n");

    logind.sign_in("3", pc.boris, "boris");
    const Desktop boriss(pc, "3", pc.boris, 0);
    const auto boriss_own = clipboard_of(boriss);
    EXPECT_TRUE(test::text_passes(*boriss_own, *here, "from Boris"));
    ASSERT_TRUE(copy(*annas_own, {.text = "Anna's secret"}));
    EXPECT_TRUE(test::text_passes(*here, *boriss_own, "for Boris"));
    EXPECT_EQ(annas_own->text(1000), "Anna's secret");
    EXPECT_EQ(here->text(1000), "for Boris");
}

}  // namespace
