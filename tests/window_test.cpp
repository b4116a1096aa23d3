// Programs of this PC connect to a small host of the test's own: what the service and they tell each other arrives.
#include "support/window.h"
#include "support/soon.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <png.h>

#include <boost/asio/use_future.hpp>

#include <atomic>
#include <filesystem>
#include <random>

#include "channel/program/update_retry.h"
#include "channel/service/local_server.h"
#include "desktop/link/window_link.h"
#include "diag/tasks.h"
#include "platform/processes.h"
#include "support/hex.h"
#include "support/parse_message.h"
#include "support/scratch.h"

using namespace qz;
using testing::HasSubstr;

namespace {

struct WindowTest : testing::Test {
    test::ScratchDir folder;
    test::ScratchVariable state{"QZ_CLIENT_DIR", folder.path()}, root{"QZ_PLATFORM_ROOT", folder.path()};
    GatePass pass{1, 2, 3};

    Loop loop;
    Programs programs;  // only on the loop's thread
    std::optional<LocalServer> server;
    asio::executor_work_guard<Loop::executor_type> work{loop.get_executor()};
    std::jthread thread;

    void SetUp() override {
        test::write_text(folder / "gate", as_text(pass));
        start_server();
    }
    void start_server() {
        server.emplace(loop, pass, [this](HostCmd command) {
            if (std::holds_alternative<command::Hello>(*command.command)) {
                command.program->send(ready_event("123456789", false, command.role));
                programs.push_back(command.program);
            } else if (auto* chat = std::get_if<command::ChatSend>(command.command.get())) {
                fanout(programs, event::StatusLine{chat->text});
                const Bytes blue_red{255, 0, 0, 255, 0, 0, 255, 255};
                fanout(programs, event::Frame{{2, 1, std::make_shared<const Bytes>(blue_red)}});
            } else if (auto* retry = std::get_if<command::HelloUpdateRetry>(command.command.get())) {
                command.answer(update_retry::Reply{1, retry->text, true});
            }
            return true;
        });
    }
    void run() {
        thread = std::jthread([this] { loop.run(); });
    }
    // Does something on the loop's thread and waits for it.
    auto ask(auto question) { return asio::post(loop, asio::use_future(std::move(question))).get(); }
    void TearDown() override {
        ask([&] { server.reset(); });
        work.reset();
    }
};

std::string text_of(const asio::ip::tcp::endpoint& address) { return fmt::format("127.0.0.1:{}", address.port()); }

int open_files() {
    using std::filesystem::directory_iterator;
    return int(std::distance(directory_iterator("/proc/self/fd"), directory_iterator()));
}

TEST_F(WindowTest, ComingAndGoingProgramsCostTheOthersNothing) {
    const auto address = server->serve_tcp({asio::ip::address_v4::loopback(), 0});
    ASSERT_TRUE(address);
    run();
    const Endpoint client{.pipe = {}, .tcp = text_of(*address), .pass = pass};
    test::Window steady(client);
    ASSERT_TRUE(steady.wait<event::Ready>());
    const int files = open_files();

    std::mt19937 random(1);
    std::deque<std::unique_ptr<test::Window>> others;
    for (int i = 0; i < 200; ++i) {
        others.push_back(std::make_unique<test::Window>(client));
        if (random() % 2) others.back()->send(command::ChatSend{"hello"});
        if (random() % 4 == 0) EXPECT_TRUE(others.back()->wait<event::Ready>());
        if (others.size() > random() % 20) others.erase(others.begin() + random() % others.size());
        ask([&] { fanout(programs, event::LanPort{std::uint16_t(i)}); });
    }
    others.clear();
    for (int i = 0; i < 200; ++i) ASSERT_EQ(steady.wait<event::LanPort>()->port, i);

    const auto settled = [&] {
        return ask([&] {
                   fanout(programs, event::Pong());
                   return programs.size();
               }) == 1 &&
               open_files() <= files;
    };
    EXPECT_TRUE(test::soon(settled)) << programs.size() << " programs, " << open_files() << " files instead of "
                                     << files;
}

TEST_F(WindowTest, AWrongPassOrAMissingServiceIsExplained) {
    const auto address = server->serve_tcp({asio::ip::address_v4::loopback(), 0});
    run();
    auto reason = [](Endpoint endpoint) {
        test::Window window(std::move(endpoint));
        window.wait([](const auto&) { return false; });
        return window.ended();
    };
    EXPECT_EQ(reason({.pipe = {}, .tcp = text_of(*address)}), "Служба не приняла это окно");
    EXPECT_EQ(reason({.pipe = "nobody", .tcp = {}}), "Служба Q-Zandrel не запущена");
}

TEST_F(WindowTest, WhatIsSaidWithoutAServiceWaitsForIt) {
    const auto address = server->serve_tcp({asio::ip::address_v4::loopback(), 0});
    run();
    const Endpoint here{.pipe = {}, .tcp = text_of(*address), .pass = pass};
    std::atomic<int> news = 0;
    ServiceLink link([&] { ++news; });
    const auto becomes = [&](auto phase) { return test::soon([&] { return link.status().phase == phase; }); };
    const auto hears = [&](const std::string& text) {
        return test::soon([&] {
            return std::ranges::any_of(link.take_events(), [&](const ServiceEvent& event) {
                const auto* problem = std::get_if<event::StatusLine>(&event);
                return problem && problem->text == text;
            });
        });
    };
    link.send(command::ChatSend{"early"});
    link.connect({.pipe = "nobody", .tcp = {}});
    EXPECT_TRUE(becomes(ServiceLink::Status::closed));
    EXPECT_EQ(link.status().reason, "Служба Q-Zandrel не запущена");
    EXPECT_EQ(news, 1);
    link.connect(here);
    EXPECT_TRUE(hears("early"));
    EXPECT_EQ(link.status().phase, ServiceLink::Status::open);

    // The program leaves by itself, and comes back.
    link.disconnect();
    EXPECT_EQ(link.status().phase, ServiceLink::Status::closed);
    link.send(command::ChatSend{"late"});
    link.connect(here);
    EXPECT_TRUE(hears("late"));

    ask([&] { server.reset(); });
    EXPECT_TRUE(becomes(ServiceLink::Status::closed));
    EXPECT_EQ(link.status().reason, "early eof");
}

TEST_F(WindowTest, AProgramThatLeavesIsHeardToItsEnd) {
    const auto address = server->serve_tcp({asio::ip::address_v4::loopback(), 0});
    run();
    const Endpoint here{.pipe = {}, .tcp = text_of(*address), .pass = pass};
    test::Window other(here);
    ASSERT_TRUE(other.wait<event::Ready>());
    {
        ServiceLink link;
        link.connect(here);
        link.send(command::ChatSend{"one"});
        link.send(command::ChatSend{"two"});
    }
    EXPECT_EQ(other.wait<event::StatusLine>()->text, "one");
    EXPECT_EQ(other.wait<event::StatusLine>()->text, "two");
}

TEST_F(WindowTest, AnUpdateIsTriedAgainOnlyIfTheServiceAllowsIt) {
    const auto address = server->serve_tcp({asio::ip::address_v4::loopback(), 0});
    run();
    Endpoint here{.pipe = {}, .tcp = text_of(*address), .pass = pass};
    const auto ask_here = [&](const Endpoint& endpoint) {
        return ask([&] { return asio::co_spawn(loop, ask_update_retry(loop, endpoint, "0.73"), asio::use_future); })
            .get();
    };
    const auto answer = ask_here(here);
    EXPECT_TRUE(answer.allowed);
    EXPECT_EQ(answer.text, "0.73");
    EXPECT_EQ(answer.component, 1);
    here.pass = {};
    EXPECT_FALSE(ask_here(here).allowed);
    EXPECT_FALSE(ask_here({.pipe = "nobody", .tcp = {}}).allowed);
}

// The window of the person here, whose service comes and goes.
TEST_F(WindowTest, SaysLaterWhatWasClickedWithoutAService) {
    auto address = server->serve_tcp({asio::ip::address_v4::loopback(), 0});
    run();
    const test::ScratchVariable here("QZ_LOCAL_ADDR", text_of(*address)), token("QZ_LOCAL_TOKEN", folder / "gate");
    desktop::WindowLink link([] {});
    const auto becomes = [&](auto wanted) { return test::soon([&] { return wanted(link.state()); }); };
    ASSERT_TRUE(becomes([](const auto& state) { return state.linked; }));

    const auto failed = [&](const char* version) {
        ask([&] { fanout(programs, event::UpdateNotice{1, "0.72a24", version, 1, 5, 0, {}}); });
        return becomes([&](const auto& state) { return state.update && state.update->version == version; });
    };
    EXPECT_TRUE(failed("0.73"));
    EXPECT_TRUE(becomes([](const auto& state) { return state.update->may_retry; }));

    ask([&] {
        programs.clear();
        server.reset();
    });
    ASSERT_TRUE(becomes([](const auto& state) { return !state.linked && !state.update->may_retry; }));
    EXPECT_FALSE(link.send_if_linked(command::ChatSend{"not sent"}));
    link.send(command::ChatSend{"sent once"});
    start_server();
    ASSERT_TRUE(test::soon([&] { return ask([&] { return server->serve_tcp(*address).has_value(); }); }));
    const auto back = std::chrono::steady_clock::now();
    ASSERT_TRUE(becomes([](const auto& state) { return state.linked && state.said.count; }));
    EXPECT_LT(std::chrono::steady_clock::now() - back, 2s);
    EXPECT_EQ(link.state().said.text, "sent once");
    EXPECT_EQ(link.state().said.count, 1u);
}

TEST_F(WindowTest, OnThePipeAProgramsNameDecidesWhatItIs) {
    platform::Session here{.id = 1, .user = getuid(), .environment = {}};
    ASSERT_TRUE(platform::set_sessions({&here, 1}));
    test::ScratchVariable tcp("QZ_LOCAL_ADDR", {});
    server->serve_pipe(pipe_name());
    run();
    ASSERT_TRUE(server);
    const auto programs = platform::own_image().parent_path();
    auto output_of = [&](const std::string& program, const std::string& script) {
        test::write_text(folder / "script", script);
        const auto output = folder / "output";
        const int status = std::system(fmt::format("'{}'/{} < '{}' > '{}' 2>&1", programs.string(), program,
                                                   (folder / "script").string(), output.string())
                                           .c_str());
        return fmt::format("{}exit {}", test::read_text(output), WEXITSTATUS(status));
    };
    EXPECT_THAT(
        output_of("qz-window admin", "wait Ready 5\nPing\nwait Pong 5\nChatSend \"a \\\"b\\\"\"\nwait StatusLine 5\n"),
        testing::AllOf(HasSubstr("Ready { number: \"123456789\""), HasSubstr("Q-Zandrel Admin"),
                       HasSubstr("Pong\nStatusLine { text: \"a \\\"b\\\"\" }\nexit 0")));
    EXPECT_THAT(output_of("qz-window client", "wait Ready\nOrgLogin a b\nwait Notice\nwait Pong 0.1"),
                testing::AllOf(HasSubstr("Это окно только принимает подключения"), HasSubstr("no event Pong\nexit 1")));

    output_of("qz-window admin", fmt::format("ChatSend x\npicture {} 5", (folder / "seen.png").string()));
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    ASSERT_TRUE(png_image_begin_read_from_file(&image, (folder / "seen.png").c_str()));
    image.format = PNG_FORMAT_RGB;
    ByteArray<6> pixels{};
    ASSERT_EQ(PNG_IMAGE_SIZE(image), pixels.size());
    png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr);
    EXPECT_EQ(to_hex(pixels), "0000ffff0000");

    // Any other program is let go without a word.
    test::Window stranger({.pipe = pipe_name(), .tcp = {}});
    EXPECT_FALSE(stranger.wait([](const auto&) { return true; }));
    EXPECT_TRUE(stranger.ended());
}

TEST(ParseMessage, TakesEveryKindOfField) {
    const std::pair<const char*, const char*> cases[] = {
        {"ConsentMask 17 true 300", "59 02 31 37 01 ac 02"},
        {"Input ( Wheel -120 1 2 )", "07 02 ef 01 01 02"},
        {"SetAllowedDevices ( 1 \"2 3\" )", "2d 02 01 31 03 32 20 33"},
        {"FileToSpecialist \"a\\n\" 00ff", "10 02 61 0a 02 00 ff"},
        {"SetLanPort 70000", ""},
        {"SetLanOnly yes", ""},
        {"Lock now", ""},
        {"Unknown", ""},
    };
    for (const auto& [line, bytes] : cases) {
        test::Words words(line);
        ClientCommand command;
        const bool read = test::read_message(words, command) && !words.next();
        EXPECT_EQ(read ? to_hex(proto::pack(command)) : "", to_hex(test::from_hex(bytes))) << line;
    }
}

}  // namespace
