#include "terminal/session.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <thread>

#include "platform/as_user.h"
#include "support/scratch.h"
#include "terminal/command.h"
#include "terminal/printout.h"

using namespace qz;
using testing::ElementsAre;
using testing::IsEmpty;
namespace msg = proto::terminal;

namespace {

std::string text_of(const terminal::Message& message) {
    if (auto* m = std::get_if<msg::Opened>(&message)) return fmt::format("Opened {}", m->id[0]);
    if (auto* m = std::get_if<msg::Consent>(&message)) return fmt::format("Consent {} {}", m->id[0], m->seconds);
    if (auto* m = std::get_if<msg::Output>(&message))
        return fmt::format("Output {}/{} {}", m->run, m->piece, as_text(m->data));
    auto& status = std::get<msg::Status>(message);
    return fmt::format("Status {} {}", status.run, status.code) +
           (status.exit_code ? fmt::format(" exit {}", *status.exit_code) : "");
}

struct TerminalTest : testing::Test {
    struct Script {
        std::string output;
        Result<std::optional<int>> exit_code = std::nullopt;
        std::string after_exit_check;  // written between the question and the read
        bool alive = false;
    } script;
    struct Scripted : terminal::Command {
        explicit Scripted(Script& script) : script(script) { script.alive = true; }
        ~Scripted() override { script.alive = false; }
        Result<Bytes> read(std::size_t most) override {
            Bytes part(script.output.begin(), script.output.begin() + std::min(most, script.output.size()));
            script.output.erase(0, part.size());
            return part;
        }
        Result<std::optional<int>> exit_code() override {
            auto answer = script.exit_code;
            if (!script.after_exit_check.empty()) {
                script.output += std::exchange(script.after_exit_check, {});
                script.exit_code = 0;
            }
            return answer;
        }
        Script& script;
    };

    Instant now = Clock::now();
    bool starts = true;
    terminal::Session session{
        [this](const msg::Run&, const platform::WindowIdentity&) -> Result<std::unique_ptr<terminal::Command>> {
            if (!starts) return fail("");
            return std::make_unique<Scripted>(script);
        }};

    static std::vector<std::string> texts(const terminal::Messages& messages) {
        std::vector<std::string> all;
        for (const auto& message : messages) all.push_back(text_of(message));
        return all;
    }
    auto send(const terminal::Message& message) { return texts(session.receive(message, now)); }
    auto run(std::uint64_t number, std::uint32_t cap = 1000) {
        return send(msg::Run{{7}, number, 0, "ls", 30'000, cap});
    }
    auto tick(std::size_t room = 10) { return texts(session.tick(room, now)); }
    void allow() {
        send(msg::Open{1, {7}});
        session.consent({7}, {}, now);
    }
};

TEST_F(TerminalTest, NothingRunsWithoutAPermissionGivenInTime) {
    EXPECT_THAT(run(1), ElementsAre("Status 1 4"));
    EXPECT_THAT(send(msg::Open{2, {7}}), IsEmpty());
    EXPECT_THAT(send(msg::Open{1, {}}), IsEmpty());
    EXPECT_THAT(send(msg::Open{1, {7}}), ElementsAre("Opened 7"));
    EXPECT_THAT(send(msg::Open{1, {8}}), IsEmpty());
    EXPECT_THAT(run(2), ElementsAre("Status 2 4"));
    now += 29s;
    EXPECT_THAT(send(msg::Open{1, {7}}), ElementsAre("Opened 7"));
    EXPECT_THAT(texts(session.consent({8}, {}, now)), IsEmpty());
    now += 1s;
    EXPECT_THAT(texts(session.consent({7}, {}, now)), IsEmpty());
    EXPECT_THAT(tick(), ElementsAre("Consent 7 0"));
    EXPECT_THAT(send(msg::Open{1, {7}}), ElementsAre("Opened 7"));
    EXPECT_THAT(texts(session.consent({7}, {}, now)), IsEmpty());
    EXPECT_FALSE(script.alive);
}

TEST_F(TerminalTest, AllOutputArrivesBeforeTheExitCode) {
    allow();
    EXPECT_THAT(run(5), IsEmpty());
    EXPECT_THAT(run(6), ElementsAre("Status 6 8"));
    EXPECT_THAT(tick(), IsEmpty());
    script.output = "first";
    EXPECT_THAT(tick(), ElementsAre("Output 5/0 first"));
    script.after_exit_check = "last";
    EXPECT_THAT(tick(), ElementsAre("Output 5/1 last"));
    EXPECT_THAT(tick(0), IsEmpty());
    EXPECT_THAT(tick(), ElementsAre("Status 5 0 exit 0"));
    EXPECT_FALSE(script.alive);
    EXPECT_THAT(run(6), ElementsAre("Status 6 6"));

    // A piece fits into one datagram; the output may be exactly as long as allowed.
    script = {.output = std::string(2000, 'x'), .exit_code = 3};
    run(7, 2000);
    EXPECT_THAT(tick(1), ElementsAre("Output 7/0 " + std::string(1200, 'x')));
    EXPECT_THAT(tick(1), ElementsAre("Output 7/1 " + std::string(800, 'x')));
    EXPECT_THAT(tick(1), ElementsAre("Status 7 0 exit 3"));
    script = {.output = std::string(2001, 'x'), .exit_code = 3};
    run(8, 2000);
    EXPECT_THAT(tick(), ElementsAre("Output 8/0 " + std::string(1200, 'x')));
    EXPECT_THAT(tick(), ElementsAre("Status 8 3"));

    // One that ends while the road is away has not taken too long.
    script = {.output = "done", .exit_code = 0};
    run(9);
    EXPECT_THAT(tick(0), IsEmpty());
    now += 60s;
    EXPECT_THAT(tick(0), IsEmpty());
    EXPECT_THAT(tick(), ElementsAre("Output 9/0 done"));
    EXPECT_THAT(tick(), ElementsAre("Status 9 0 exit 0"));
}

TEST_F(TerminalTest, ACommandEndsWithItsTimeItsPermissionOrOnRequest) {
    allow();
    run(1);
    EXPECT_THAT(send(msg::Cancel{{7}, 2}), IsEmpty());
    EXPECT_THAT(send(msg::Cancel{{8}, 1}), IsEmpty());
    EXPECT_TRUE(script.alive);
    EXPECT_THAT(send(msg::Cancel{{7}, 1}), ElementsAre("Status 1 1"));
    EXPECT_FALSE(script.alive);
    EXPECT_THAT(run(2), ElementsAre("Status 2 1")) << "a road may change the order";

    run(3);
    now += 30s;
    EXPECT_THAT(tick(), ElementsAre("Status 3 2"));
    EXPECT_FALSE(script.alive);

    script.exit_code = fail("");
    run(4);
    EXPECT_THAT(tick(), ElementsAre("Status 4 7"));
    starts = false;
    EXPECT_THAT(run(5), ElementsAre("Status 5 7"));
    starts = true;

    now += 260s;
    script = {};
    run(6);
    now += 10s;
    EXPECT_THAT(tick(), ElementsAre("Status 6 5", "Consent 7 0"));
    EXPECT_FALSE(script.alive);
    EXPECT_THAT(run(7), ElementsAre("Status 7 4"));
}

TEST(TerminalPrintout, IsInOrderAndSaysWhatIsMissing) {
    terminal::Printout printout;
    Instant now = Clock::now();
    const auto receive = [&](terminal::Message message) {
        std::string told;
        for (const auto& each : printout.receive(std::move(message), now)) told += text_of(each) + "; ";
        return told;
    };
    const auto piece = [&](std::uint32_t number, std::string text) {
        return receive(msg::Output{1, number, Bytes(text.begin(), text.end())});
    };
    EXPECT_EQ(piece(1, "b"), "");
    EXPECT_EQ(receive(msg::Status{1, 0, 0}), "");
    EXPECT_EQ(piece(2, "c"), "");
    EXPECT_EQ(piece(0, "a"), "Output 1/0 a; Output 1/1 b; Output 1/2 c; Status 1 0 exit 0; ");

    const auto two = [&](std::uint32_t number) { return receive(msg::Output{2, number, {'x'}}); };
    EXPECT_EQ(two(0), "Output 2/0 x; ");
    EXPECT_EQ(two(3), "");
    EXPECT_EQ(receive(msg::Status{2, 0, 0}), "");
    now += 20s;
    EXPECT_THAT(printout.tick(false, now), IsEmpty());  // the road is away
    now += 1s;
    EXPECT_THAT(printout.tick(true, now), IsEmpty());
    now += 1s;
    const auto told = printout.tick(true, now);
    ASSERT_EQ(told.size(), 3u);
    EXPECT_THAT(text_of(told[0]), testing::HasSubstr("missing"));
    EXPECT_EQ(text_of(told[1]), "Output 2/3 x");
    EXPECT_EQ(text_of(told[2]), "Status 2 0 exit 0");
}

TEST(TerminalCommand, RunsAsThePersonWhoAllowedItWhileThatOneSitsThere) {
    test::ScratchDir folder;
    test::ScratchVariable root("QZ_PLATFORM_ROOT", folder.path());
    platform::Session here{
        .id = 2,
        .user = getuid(),
        .logon = 5,
        .environment = {{"DBUS_SESSION_BUS_ADDRESS", "unix:path=/bus"}, {"LANG", "C.UTF-8"}, {"DISPLAY", ":9"}}};
    ASSERT_TRUE(platform::set_sessions({&here, 1}));
    const auto who = platform::window_identity(getuid());
    ASSERT_TRUE(who);

    const msg::Run run{{7}, 1, 0, "env | sort; echo 'ЙОД  b' | grep -i й; echo lost >&2; exit 3", 30'000, 1000};
    auto command = terminal::start_command(run, *who);
    ASSERT_TRUE(command) << command.error().text;
    std::string output;
    for (bool ended = false; !ended; std::this_thread::sleep_for(5ms)) {
        ended = (*command)->exit_code().value() == 3;
        for (Bytes part; !(part = (*command)->read(1000).value()).empty();) output += as_text(part);
    }
    const auto person = platform::find_user(getuid());
    EXPECT_EQ(output,
              "DBUS_SESSION_BUS_ADDRESS=unix:path=/bus\nHOME=" + person->home.string() +
                  "\nLANG=C.UTF-8\nPATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin\nPWD=/\nUSER=" +
                  person->name + "\nЙОД  b\nlost\n");

    EXPECT_FALSE(terminal::start_command({{7}, 1, 0, "echo\ta", 30'000, 1000}, *who));
    here.locked = true;
    ASSERT_TRUE(platform::set_sessions({&here, 1}));
    EXPECT_FALSE(terminal::start_command(run, *who));
    here.locked = false;
    here.logon = 6;
    ASSERT_TRUE(platform::set_sessions({&here, 1}));
    EXPECT_FALSE(terminal::start_command(run, *who));
}

TEST(TerminalCommand, PowerShellGetsTheTextEncoded) {
    EXPECT_EQ(terminal::encoded_command("dir"), "ZABpAHIA");
    EXPECT_EQ(terminal::encoded_command("😀"), "PdgA3g==");
}

}  // namespace
