#include "tunnel/tunnels.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>
#include <random>

#include "diag/tasks.h"
#include "platform/sessions.h"
#include "platform/sockets.h"
#include "support/ports.h"
#include "support/run.h"
#include "support/scratch.h"
#include "tunnel/forwards.h"

using namespace qz;
using asio::ip::tcp;
using testing::ElementsAre;
using testing::IsEmpty;
namespace msg = proto::tunnel;

namespace {

std::string text_of(const proto::TunnelMsg& message) {
    struct Text {
        std::string operator()(const msg::Open& m) { return fmt::format("Open {} {}:{}", m.tunnel, m.host, m.port); }
        std::string operator()(const msg::OpenX& m) { return fmt::format("OpenX {} {}:{}", m.tunnel, m.host, m.port); }
        std::string operator()(const msg::Opened& m) { return fmt::format("Opened {}", m.tunnel); }
        std::string operator()(const msg::OpenedX& m) { return fmt::format("OpenedX {}", m.tunnel); }
        std::string operator()(const msg::Abort& m) { return fmt::format("Abort {} {}", m.tunnel, m.reason); }
        std::string operator()(const msg::Data& m) {
            return fmt::format("Data {} {} {}", m.tunnel, m.seq, as_text(m.bytes));
        }
        std::string operator()(const msg::Ack& m) { return fmt::format("Ack {} {}", m.tunnel, m.count); }
        std::string operator()(const msg::Close& m) { return fmt::format("Close {}", m.tunnel); }
        std::string operator()(const msg::Fin& m) { return fmt::format("Fin {} {}", m.tunnel, m.seq); }
        std::string operator()(const msg::FinAck& m) { return fmt::format("FinAck {} {}", m.tunnel, m.seq); }
        std::string operator()(const msg::Takes& m) { return fmt::format("Takes {} {}", m.tunnels, m.ahead); }
        std::string operator()(const msg::Piece& m) {
            return fmt::format("Piece {}: {} {} {}", m.number, m.tunnel, m.seq, as_text(m.bytes));
        }
        std::string operator()(const msg::Arrived& m) {
            std::string text = "Arrived";
            for (const auto& row : m.numbers) text += fmt::format(" {}-{}", row.first, row.last);
            return text;
        }
    };
    return std::visit(Text(), message);
}

// The peer's own server, and what the test does while a loop runs.
struct Tcp {
    Loop loop;
    tcp::acceptor server{loop, {asio::ip::address_v4::loopback(), 0}};
    std::uint16_t port = server.local_endpoint().port();

    bool run_until(auto done) { return test::run_until(loop, done); }
    // A connected pair of sockets.
    std::pair<tcp::socket, tcp::socket> pair() {
        tcp::acceptor acceptor(loop, {asio::ip::address_v4::loopback(), 0});
        tcp::socket client(loop);
        client.connect(acceptor.local_endpoint());
        return {std::move(client), acceptor.accept()};
    }
};

// One end, with the peer played by the test.
struct OneEnd : testing::Test, Tcp {
    std::vector<std::string> sent, notices;
    bool room = true, away = false;
    tunnel::Tunnels tunnels{loop,
                            {.send =
                                 [this](const proto::TunnelMsg& m) {
                                     if (room) sent.push_back(text_of(m));
                                     return room;
                                 },
                             .notice = [this](std::string text) { notices.push_back(text); },
                             .away = [this] { return away; }}};

    std::vector<std::string> answers(proto::TunnelMsg message) {
        sent.clear();
        tunnels.on_message(message);
        return std::exchange(sent, {});
    }
    std::vector<std::string> next() {
        EXPECT_TRUE(run_until([&] { return !sent.empty(); }));
        return std::exchange(sent, {});
    }
    std::vector<std::string> later(Clock::duration time) {
        advance_clock(time);
        tunnels.tick();
        return std::exchange(sent, {});
    }
};

TEST_F(OneEnd, AServedTunnelOpensRelaysAndEndsMessageByMessage) {
    tunnels.allow(0x80);
    const msg::OpenX open{4, "127.0.0.1", port};
    EXPECT_THAT(answers(open), IsEmpty());
    EXPECT_THAT(next(), ElementsAre("OpenedX 4"));
    tcp::socket target = server.accept();
    asio::write(target, asio::buffer("hello", 5));
    EXPECT_THAT(answers(open), ElementsAre("OpenedX 4"));
    EXPECT_THAT(later(700ms), ElementsAre("OpenedX 4"));
    EXPECT_THAT(answers(msg::OpenX{4, "127.0.0.2", port}),
                ElementsAre("Abort 4 номер уже связан с другой целью или режимом"));

    // Nothing of the target is read before the opener confirms.
    EXPECT_THAT(answers(msg::Ack{4, 0}), IsEmpty());
    EXPECT_THAT(next(), ElementsAre("Data 4 0 hello"));
    // The Fin overtakes the last Data; the target sees the end after both.
    EXPECT_THAT(answers(msg::Fin{4, 2}), IsEmpty());
    EXPECT_THAT(answers(msg::Data{4, 0, {'a'}}), IsEmpty());
    EXPECT_THAT(next(), ElementsAre("Ack 4 1"));
    EXPECT_THAT(answers(msg::Data{4, 1, {'b'}}), IsEmpty());
    EXPECT_THAT(next(), ElementsAre("Ack 4 2", "FinAck 4 2"));
    std::string got;
    boost::system::error_code end;
    asio::read(target, asio::dynamic_buffer(got), end);
    EXPECT_EQ(got, "ab");
    EXPECT_EQ(end, asio::error::eof);

    target.close();
    EXPECT_THAT(next(), ElementsAre("Fin 4 1"));
    EXPECT_THAT(later(700ms), ElementsAre("Fin 4 1"));
    EXPECT_THAT(answers(msg::FinAck{4, 1}), IsEmpty());
    // Late repeats get the same answers for a minute.
    EXPECT_THAT(answers(msg::Fin{4, 2}), ElementsAre("FinAck 4 2"));
    EXPECT_THAT(answers(open), ElementsAre("FinAck 4 2"));
    EXPECT_THAT(later(60s), IsEmpty());
    EXPECT_THAT(answers(open), ElementsAre("Abort 4 номер устарел"));
    EXPECT_THAT(notices, IsEmpty());
}

// Ports that another user here has forwarded let in whom the connection belongs to.
TEST_F(OneEnd, APeersConnectionIsThatOfWhoeverIsAtTheScreen) {
    if (geteuid() != 0) GTEST_SKIP() << "only the system's service works for others";
    const test::ScratchDir machine;
    const test::ScratchVariable root("QZ_PLATFORM_ROOT", machine.path());
    EXPECT_TRUE(platform::set_sessions(std::vector{platform::Session{.user = 1234}}));
    tunnels.allow(0x80);
    answers(msg::OpenX{4, "127.0.0.1", port});
    next();
    auto target = server.accept();
    EXPECT_EQ(platform::user_at_other_end(target.native_handle()), 1234u);
}

TEST_F(OneEnd, RefusesWhatThePeerMayNotOpen) {
    const std::string no_right = "туннель на этом ПК не разрешён";
    EXPECT_THAT(answers(msg::OpenX{0, "localhost", port}), ElementsAre("Abort 0 номер устарел"));
    EXPECT_THAT(answers(msg::OpenX{5, "localhost", port}), ElementsAre("Abort 5 " + no_right));
    tunnels.allow(0x80);
    EXPECT_THAT(answers(msg::OpenX{5, "localhost", port}), ElementsAre("Abort 5 " + no_right));
    EXPECT_THAT(answers(msg::OpenX{5, "127.0.0.1", port}), ElementsAre("Abort 5 номер уже завершён для другой цели"));
    // A later one had overtaken it, but not by so much.
    EXPECT_THAT(answers(msg::OpenX{3, "localhost", port}), IsEmpty());
    EXPECT_THAT(next(), ElementsAre("OpenedX 3"));
    answers(msg::Close{3});
    EXPECT_THAT(answers(msg::Data{3, 0, {1}}), IsEmpty()) << "was under way";
    advance_clock(1s);
    for (const auto& again : {std::vector<std::string>{"Close 3"}, {}})
        EXPECT_EQ(answers(msg::Data{3, 0, {1}}), again) << "the peer has not heard of it";

    EXPECT_THAT(answers(msg::Fin{9, 0}), ElementsAre("Close 9"));
    EXPECT_THAT(answers(msg::OpenedX{9}), ElementsAre("Close 9"));
    EXPECT_THAT(answers(msg::Data{9, 0, {1}}), IsEmpty());

    for (std::uint32_t i = 10; i < 42; ++i) EXPECT_THAT(answers(msg::Open{i, "localhost", port}), IsEmpty());
    EXPECT_THAT(answers(msg::Open{42, "localhost", port}), ElementsAre("Abort 42 лимит туннелей или квитанций"));

    server.close();
    EXPECT_TRUE(run_until([&] { return sent.size() >= 32; }));
}

TEST_F(OneEnd, AnUnansweredOpenIsRepeatedAndGivenUp) {
    auto [app, connection] = pair();
    EXPECT_EQ(tunnels.open_local(std::move(connection), "", 22).error().text, "адрес не подходит");
    auto [app2, connection2] = pair();
    EXPECT_TRUE(tunnels.open_local(std::move(connection2), "10.0.0.1", 22));
    EXPECT_THAT(next(), ElementsAre("Takes 16 1024", "OpenX 1 10.0.0.1:22"));
    EXPECT_THAT(later(700ms), ElementsAre("OpenX 1 10.0.0.1:22"));
    away = true;
    EXPECT_THAT(later(50s), ElementsAre("OpenX 1 10.0.0.1:22"));
    away = false;
    EXPECT_THAT(later(10s), ElementsAre("Close 1"));
    EXPECT_THAT(notices,
                ElementsAre("Туннель 1 закрыт: истёк срок открытия/FIN; peer может не поддерживать extended-режим"));
}

TEST_F(OneEnd, NothingIsReadWhileTheSessionHasNoRoom) {
    auto [app, connection] = pair();
    EXPECT_TRUE(tunnels.open_local(std::move(connection), "10.0.0.1", 22));
    next();
    room = false;
    tunnels.on_message(msg::OpenedX{1});
    asio::write(app, asio::buffer("ssh"));
    loop.restart(), loop.run_for(20ms);
    EXPECT_THAT(later(5s), IsEmpty());
    room = true;
    EXPECT_THAT(later(40ms), ElementsAre("Ack 1 0", "Ack 1 0", "Ack 1 0", testing::StartsWith("Data 1 0 ssh")));
}

TEST_F(OneEnd, AnOlderPeerIsSentNothingTwiceAndFillsNoGap) {
    tunnels.allow(0x80);
    answers(msg::OpenX{1, "127.0.0.1", port});
    next();
    tcp::socket target = server.accept();
    EXPECT_THAT(later(700ms), ElementsAre("OpenedX 1"));
    answers(msg::Ack{1, 0});
    asio::write(target, asio::buffer("a", 1));
    EXPECT_THAT(next(), ElementsAre("Data 1 0 a"));
    EXPECT_THAT(later(5s), IsEmpty());

    EXPECT_THAT(answers(msg::Data{1, 1, {'b'}}), IsEmpty());
    EXPECT_THAT(later(2s), IsEmpty());
    EXPECT_THAT(later(1s), ElementsAre("Close 1"));
    EXPECT_THAT(notices, ElementsAre("Туннель 1 закрыт: пропуск/повтор Data или переполнение окна"));
}

// Both ends, joined by a channel that delivers in order but later than it takes. With `true` they take Pieces.
struct BothEnds : testing::TestWithParam<bool>, Tcp {
    double lost = 0;  // the share of all messages
    std::minstd_rand random{1};
    std::vector<std::string> notices;
    std::unique_ptr<tunnel::Tunnels> near_end = end(far_end), far_end = end(near_end);
    tcp::socket app{loop}, target{loop};

    std::unique_ptr<tunnel::Tunnels> end(std::unique_ptr<tunnel::Tunnels>& other) {
        return std::make_unique<tunnel::Tunnels>(
            loop, tunnel::Tunnels::Session{[this, &other](const proto::TunnelMsg& m) {
                                               const bool takes = std::holds_alternative<msg::Takes>(m);
                                               if (takes ? !GetParam() : std::bernoulli_distribution(lost)(random))
                                                   return true;
                                               asio::post(loop, [&other, m] {
                                                   if (other) other->on_message(m);
                                               });
                                               return true;
                                           },
                                           [this](std::string text) { notices.push_back(text); }});
    }
    void open() {
        far_end->allow(0x80);
        auto [client, accepted] = pair();
        app = std::move(client);
        ASSERT_TRUE(near_end->open_local(std::move(accepted), "localhost", port));
        server.async_accept(target, [](auto error) { ASSERT_FALSE(error); });
        ASSERT_TRUE(run_until([&] { return target.is_open(); }));
    }
    // What arrives at a socket, and how its stream ends.
    struct Received {
        Bytes bytes;
        boost::system::error_code end;
    };
    std::shared_ptr<Received> receive(tcp::socket& socket) {
        auto all = std::make_shared<Received>();
        spawn(loop, "receive", [](tcp::socket& from, std::shared_ptr<Received> to) -> Task<> {
            for (ByteArray<4096> part; !to->end;) {
                auto [error, size] = co_await from.async_read_some(asio::buffer(part), as_value);
                append(to->bytes, ByteView(part).first(size));
                to->end = error;
            }
        }(socket, all));
        return all;
    }
};

Bytes pattern(std::size_t size, int seed) {
    Bytes bytes(size);
    for (std::size_t i = 0; i < size; ++i) bytes[i] = std::uint8_t(i * 31 + (i >> 9) + seed);
    return bytes;
}

TEST_P(BothEnds, CarriesBothDirectionsWholeThroughAHalfClose) {
    open();
    const Bytes request = pattern(1'000'001, 1), answer = pattern(2'000'000, 2);
    auto at_target = receive(target), at_app = receive(app);
    asio::async_write(app, asio::buffer(request), [&](auto, auto) { app.shutdown(tcp::socket::shutdown_send); });
    ASSERT_TRUE(run_until([&] { return bool(at_target->end); }));
    EXPECT_EQ(at_target->end, asio::error::eof);
    EXPECT_TRUE(at_target->bytes == request);

    // The answer goes on for longer than a silent tunnel may.
    for (std::size_t half : {0, 1'000'000}) {
        bool written = false;
        asio::async_write(target, asio::buffer(answer.data() + half, 1'000'000), [&](auto, auto) { written = true; });
        ASSERT_TRUE(run_until([&] { return written && at_app->bytes.size() == half + 1'000'000; }));
        advance_clock(29s);
        near_end->tick();
        far_end->tick();
    }
    target.close();
    ASSERT_TRUE(run_until([&] { return bool(at_app->end); }));
    EXPECT_EQ(at_app->end, asio::error::eof);
    EXPECT_TRUE(at_app->bytes == answer);
    EXPECT_THAT(notices, IsEmpty());
}

TEST_P(BothEnds, WhatGetsLostIsSentAgain) {
    if (!GetParam()) GTEST_SKIP() << "an older peer ends such a tunnel";
    open();
    lost = 0.05;
    const Bytes request = pattern(300'000, 1), answer = pattern(300'000, 2);
    auto at_target = receive(target), at_app = receive(app);
    asio::async_write(app, asio::buffer(request), [&](auto, auto) { app.shutdown(tcp::socket::shutdown_send); });
    asio::async_write(target, asio::buffer(answer), [&](auto, auto) { target.shutdown(tcp::socket::shutdown_send); });
    ASSERT_TRUE(run_until([&] {
        advance_clock(1ms);
        near_end->tick();
        far_end->tick();
        return at_target->end && at_app->end;
    }));
    EXPECT_TRUE(at_target->bytes == request);
    EXPECT_TRUE(at_app->bytes == answer);
    EXPECT_THAT(notices, IsEmpty());
}

// As a browser does with a page of many pictures.
TEST_P(BothEnds, ManyConnectionsOneAfterTheOtherGetThrough) {
    far_end->allow(0x80);
    constexpr int all = 100;
    spawn(loop, "server", [](tcp::acceptor& server) -> Task<> {
        for (int i = 0; i < all; ++i) {
            auto [error, socket] = co_await server.async_accept(as_value);
            co_await asio::async_write(socket, asio::buffer("picture", 7), as_value);
        }
    }(server));
    std::vector<tcp::socket> apps;
    std::vector<std::shared_ptr<Received>> received;
    for (int i = 0; i < all; ++i) {
        auto [client, accepted] = pair();
        apps.push_back(std::move(client));
        ASSERT_TRUE(near_end->open_local(std::move(accepted), "localhost", port));
    }
    for (auto& app : apps) {
        received.push_back(receive(app));
        app.shutdown(tcp::socket::shutdown_send);
    }
    EXPECT_TRUE(run_until([&] { return std::ranges::all_of(received, [](auto& one) { return bool(one->end); }); }));
    for (const auto& one : received) EXPECT_EQ(as_text(one->bytes), "picture");
    EXPECT_THAT(notices, IsEmpty());
}

TEST_P(BothEnds, ACutStreamNeverLooksWhole) {
    for (const bool session_ends : {false, true}) {
        notices.clear();
        open();
        auto at_target = receive(target), at_app = receive(app);
        asio::write(target, asio::buffer("early"));
        ASSERT_TRUE(run_until([&] { return at_app->bytes.size() == 6; }));
        if (session_ends) {
            near_end.reset();
            far_end.reset();
        } else {  // half closed, then silence
            app.shutdown(tcp::socket::shutdown_send);
            ASSERT_TRUE(run_until([&] { return bool(at_target->end); }));
            advance_clock(31s);
            near_end->tick();
        }
        ASSERT_TRUE(run_until([&] { return at_app->end && (!session_ends || at_target->end); }));
        EXPECT_EQ(at_app->end, asio::error::connection_reset);
        if (session_ends) EXPECT_EQ(at_target->end, asio::error::connection_reset);
        EXPECT_EQ(notices.size(), session_ends ? 0 : 1);
        app.close(), target.close();
    }
}

INSTANTIATE_TEST_SUITE_P(Peers, BothEnds, testing::Bool(), [](const auto& all) { return all.param ? "new" : "older"; });

TEST(Forwards, EachConnectionToAForwardedPortIsHandedOn) {
    Tcp tcp_;
    std::vector<std::string> accepted;
    const auto accept = [&](tunnel::Connection, const tunnel::Forward& to) {
        accepted.push_back(fmt::format("{}:{}", to.host, to.remote_port));
    };
    tunnel::Forwards forwards(tcp_.loop);
    const std::uint16_t port = test::free_port();
    ASSERT_TRUE(forwards.open({" 10.0.0.5 ", port, 3389}, accept));
    auto refusal = [&](tunnel::Forward forward) { return forwards.open(std::move(forward), accept).error().text; };
    EXPECT_EQ(refusal({"10.0.0.6", port, 22}), "этот порт уже проброшен");
    EXPECT_EQ(refusal({"  ", 1, 22}), "порт или адрес не подходят");
    EXPECT_EQ(refusal({"10.0.0.6", 1, 0}), "порт или адрес не подходят");
    EXPECT_THAT(refusal({"10.0.0.6", tcp_.port, 22}),
                testing::StartsWith(fmt::format("порт {} не открылся: ", tcp_.port)));

    for (int i = 0; i < 2; ++i) tcp::socket(tcp_.loop).connect({asio::ip::address_v4::loopback(), port});
    EXPECT_TRUE(tcp_.run_until([&] { return accepted.size() == 2; }));
    EXPECT_THAT(accepted, ElementsAre("10.0.0.5:3389", "10.0.0.5:3389"));
    forwards.close(port);
    EXPECT_TRUE(forwards.list().empty());
    boost::system::error_code error;
    tcp::socket(tcp_.loop).connect({asio::ip::address_v4::loopback(), port}, error);
    EXPECT_EQ(error, asio::error::connection_refused);
}

}  // namespace
