// Commands and TCP connections of a specialist that run on the other PC.
#include <signal.h>

#include <boost/asio.hpp>
#include <random>

#include "support/ports.h"
#include "support/road.h"

using namespace qz;
namespace terminal = proto::terminal;
using boost::asio::ip::tcp;

namespace {

struct Terminal : testing::Test, test::TwoServices {
    const std::string session = connect();
    const terminal::Id id{1, 2, 3};
    std::uint64_t runs = 0;

    std::string consent(std::string allow) const {
        return fmt::format("TerminalConsent {} {} {}\n", session, to_hex(id), allow);
    }
    void SetUp() override {
        admin->send(command::Terminal{session, terminal::Open{terminal::version, id}});
        ASSERT_TRUE(person->wait<event::TerminalAsk>([&](const auto& asked) { return asked.request == id; }));
        ASSERT_TRUE(pc.run_window(Role::Client, consent("true")));
        ASSERT_EQ(answer<terminal::Consent>().seconds, 300);
    }
    template <class Message>
    Message answer() {
        const auto event = admin->wait<event::TerminalOutput>(
            [](const auto& output) { return std::holds_alternative<Message>(output.message); });
        return event ? std::get<Message>(event->message) : Message{};
    }
    void run(std::string command) {
        admin->send(command::Terminal{session, terminal::Run{id, ++runs, 0, std::move(command), 30'000, 256 << 10}});
    }
    // All that the command printed, and how it ended.
    std::pair<std::string, terminal::Status> result() {
        std::string output;
        for (std::uint32_t piece = 0;; ++piece) {
            const auto event = admin->wait<event::TerminalOutput>([](const auto& output) {
                return std::holds_alternative<terminal::Output>(output.message) ||
                       std::holds_alternative<terminal::Status>(output.message);
            });
            if (!event) return {output + "...", {}};
            if (const auto* status = std::get_if<terminal::Status>(&event->message)) return {output, *status};
            const auto& part = std::get<terminal::Output>(event->message);
            if (part.piece != piece) return {output + "... lost", {}};
            output += as_text(part.data);
        }
    }
};

TEST_F(Terminal, ReturnsAllThatACommandPrints) {
    std::string lines;
    for (int i = 1; i <= 40'000; ++i) lines += std::to_string(i) + "\n";
    run("seq 40000; exit 3");
    const auto [output, status] = result();
    EXPECT_EQ(output.size(), lines.size());
    EXPECT_TRUE(output == lines);
    EXPECT_EQ(status.code, 0);
    EXPECT_EQ(status.exit_code, 3u);
}

TEST_F(Terminal, LeavesNothingRunning) {
    run("sleep 1000 & echo $!");
    const auto [output, status] = result();
    EXPECT_EQ(status.exit_code, 0u);
    const int left = std::stoi(output);
    EXPECT_TRUE(test::soon([&] { return kill(left, 0) != 0; }));

    run("echo started; sleep 1000");
    EXPECT_EQ(as_text(answer<terminal::Output>().data), "started\n");
    person->send(command::TerminalConsent{session, id, false});  // any program there may end it
    EXPECT_EQ(answer<terminal::Status>().code, 5);
    EXPECT_EQ(answer<terminal::Consent>().seconds, 0);
}

struct Tunnel : testing::Test, test::TwoServices {
    boost::asio::io_context io;
    tcp::acceptor target{io, {boost::asio::ip::make_address("127.0.0.1"), 0}};  // a server at the other PC
    std::uint16_t port = 0;

    void SetUp() override {
        person->send(command::SetTunnelPolicy{1});
        connect();
        port = test::free_port();
        admin->send(command::TunnelOpen{port, "localhost", target.local_endpoint().port()});
        ASSERT_TRUE(admin->wait<event::Tunnels>([](const auto& list) { return !list.forwards.empty(); }));
    }
    tcp::socket dial() {
        tcp::socket socket(io);
        socket.connect({boost::asio::ip::make_address("127.0.0.1"), port});
        return socket;
    }
    static std::string noise(std::size_t size, unsigned seed) {
        std::mt19937 random(seed);
        std::string bytes(size, '\0');
        for (auto& byte : bytes) byte = char(random());
        return bytes;
    }
    // What comes until the other end closes.
    static std::string read_all(tcp::socket& socket) {
        std::string bytes;
        boost::system::error_code error;
        boost::asio::read(socket, boost::asio::dynamic_buffer(bytes), error);
        return error == boost::asio::error::eof ? bytes : "cut: " + error.message();
    }
};

TEST_F(Tunnel, CarriesBothDirectionsWhole) {
    constexpr std::size_t size = 20 << 20;
    const auto there = noise(size, 1), back = noise(size, 2);
    std::jthread server([&] {
        auto socket = target.accept();
        std::jthread sender([&] {
            boost::asio::write(socket, boost::asio::buffer(back));
            socket.shutdown(tcp::socket::shutdown_send);
        });
        EXPECT_TRUE(read_all(socket) == there);
    });
    auto socket = dial();
    std::jthread sender([&] {
        boost::asio::write(socket, boost::asio::buffer(there));
        socket.shutdown(tcp::socket::shutdown_send);
    });
    EXPECT_TRUE(read_all(socket) == back);
}

}  // namespace
