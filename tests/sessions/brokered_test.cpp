// Two PCs that know nothing of each other get a path through the control node, directly or over the relay.
#include <gmock/gmock.h>

#include "link/relay.h"
#include "proto/video.h"
#include "sessions/pc.h"

using namespace qz;
using link::PathOutcome;
using proto::Channel;
using test::Pc;
using testing::Contains;
using testing::Pair;

namespace {

struct Brokered : testing::Test {
    Loop loop;
    servers::Exchange exchange{loop};
    servers::ControlNode node{loop, exchange};

    bool until(const auto& done) { return test::run_until(loop, done); }
    void pass(Clock::duration time) {
        advance_clock(time);
        wake_timers(loop);
    }
    // Each end hears the other.
    void talk(Pc& one, Pc& other, const std::string& text) {
        for (const auto [from, to] : {std::pair(&one, &other), std::pair(&other, &one)}) {
            EXPECT_TRUE(from->send(Channel::input, text));
            EXPECT_TRUE(until([&] { return testing::Value(to->heard, Contains(Pair(Channel::input, text))); })) << text;
        }
    }
    void connect(Pc& viewer, Pc& host) {
        viewer.sign_in(false);
        host.sign_in(true);
        viewer.call(host);
        ASSERT_TRUE(until([&] { return viewer.road && host.road; }));
    }
};

TEST_F(Brokered, PcsReachEachOtherDirectlyWithTheSameCode) {
    Pc viewer(loop, 1, node), host(loop, 2, node);
    connect(viewer, host);
    EXPECT_EQ(viewer.road, PathOutcome::live);
    EXPECT_EQ(host.road, PathOutcome::live);
    ASSERT_TRUE(viewer.path->proof() && host.path->proof());
    EXPECT_EQ(viewer.path->proof()->code, host.path->proof()->code);
    EXPECT_EQ(viewer.path->proof()->code.size(), 6u);
    EXPECT_EQ(host.incoming->specialist_name, "Анна");
    talk(viewer, host, "привет");
}

TEST_F(Brokered, WithoutAPasswordThePersonDecides) {
    Pc viewer(loop, 1, node), host(loop, 2, node);
    viewer.sign_in(false);
    host.sign_in(false);
    EXPECT_TRUE(viewer.call(host).needs_allow);
    ASSERT_TRUE(until([&] { return host.incoming && host.path->keyed(); }));
    loop.run_for(50ms);
    EXPECT_FALSE(host.road);
    EXPECT_TRUE(test::drive(loop, host.link.consent(host.session, true)));
    EXPECT_TRUE(until([&] { return viewer.road && host.road; }));

    Pc other(loop, 3, node);
    other.sign_in(false);
    other.call(host);
    ASSERT_TRUE(until([&] { return host.incoming->specialist_public_id == other.number; }));
    EXPECT_TRUE(test::drive(loop, host.link.consent(host.incoming->session_id, false)));
    EXPECT_TRUE(until([&] { return !other.revoked.empty(); }));
}

TEST_F(Brokered, TheRelayCarriesAllLanesWhenTheDirectRoadIsClosed) {
    Pc viewer(loop, 1, node, false), host(loop, 2, node, false);
    connect(viewer, host);
    EXPECT_EQ(viewer.road, PathOutcome::relayed);
    EXPECT_EQ(host.road, PathOutcome::relayed);
    EXPECT_EQ(viewer.path->proof()->code, host.path->proof()->code);
    talk(viewer, host, "привет");
    EXPECT_TRUE(host.send(Channel::disk, "файл"));
    Bytes blob;
    EXPECT_TRUE(proto::video_chunks_blob({1, 0, 640, 480, true}, Bytes(9000), blob));
    EXPECT_TRUE(host.path->send_video(blob, true).taken);
    EXPECT_TRUE(until([&] { return viewer.heard.size() == 14; }));  // and 10 chunks with 2 parity pieces
    EXPECT_TRUE(host.path->relayed());
    for (const auto frames : link::relay_counters().frames) EXPECT_GT(frames, 0u);
}

TEST_F(Brokered, ARoughRoadAndANewPortDoNotEndTheSession) {
    exchange.sessions.roads = {.lost = 0.05, .doubled = 0.05, .late = 0.05};
    Pc viewer(loop, 1, node), host(loop, 2, node);
    connect(viewer, host);
    auto& road = *exchange.sessions.road(viewer.session);
    // Never so many at once that a busy machine drops some, too.
    std::size_t sent = 0;
    EXPECT_TRUE(until([&] {
        if (sent < host.heard.size() + 60) viewer.send(Channel::input, std::to_string(sent++));
        return host.heard.size() > 340;
    }));
    const auto heard = std::set(host.heard.begin(), host.heard.end()).size();
    EXPECT_EQ(heard, host.heard.size());  // nothing came twice

    road.change_port(1);  // the host now hears the viewer from elsewhere
    EXPECT_TRUE(until([&] {
        viewer.send(Channel::input, "с нового места");
        host.send(Channel::input, "ответ");
        return viewer.heard.size() > 10;
    }));
}

TEST_F(Brokered, TheRelayStepsInWhenNothingGetsThroughDirectly) {
    exchange.sessions.roads = {.lost = 1};
    Pc viewer(loop, 1, node), host(loop, 2, node);
    viewer.sign_in(false);
    host.sign_in(true);
    viewer.call(host);
    EXPECT_TRUE(until([&] { return exchange.sessions.road(viewer.session) != nullptr; }));
    loop.run_for(50ms);
    EXPECT_FALSE(viewer.road || host.road);
    pass(4s);
    ASSERT_TRUE(until([&] { return viewer.road && host.road; }));
    EXPECT_EQ(viewer.road, PathOutcome::relayed);
    talk(viewer, host, "привет");
}

TEST_F(Brokered, ASessionOutlivesItsNodeAndItsRoad) {
    Pc viewer(loop, 1, node), host(loop, 2, node);
    connect(viewer, host);
    node.stop();
    EXPECT_TRUE(until([&] { return !test::drive(loop, viewer.link.heartbeat(false, 0)); }));
    talk(viewer, host, "без сервера");
    node.start();
    viewer.sign_in(false);
    host.sign_in(true);

    // The first PathDown after that only names the session; the next one asks for a new road.
    viewer.road = host.road = {};
    EXPECT_TRUE(test::drive(loop, viewer.link.path_down(viewer.session)));
    loop.run_for(50ms);
    talk(viewer, host, "снова с сервером");
    EXPECT_FALSE(viewer.road);
    EXPECT_TRUE(test::drive(loop, viewer.link.path_down(viewer.session)));
    EXPECT_TRUE(until([&] { return viewer.road && host.road; }));
    talk(viewer, host, "по новой дороге");
}

TEST_F(Brokered, ARelayThatStopsReadingIsALostRoadAndNotAFrozenPc) {
    Pc viewer(loop, 1, node, false), host(loop, 2, node, false);
    connect(viewer, host);
    exchange.relay.set_reading(false);
    const std::string piece(1300, 'x');
    EXPECT_TRUE(until([&] {
        while (host.path->bulk_room()) EXPECT_TRUE(host.send(Channel::disk, piece));
        const auto moved = loop.run_for(30ms) + loop.poll();
        return moved == 0 && host.path->bulk_room() == 0;  // nothing on its way either
    }));
    EXPECT_FALSE(host.send(Channel::disk, piece));
    pass(9s);
    loop.run_for(20ms);
    EXPECT_EQ(host.gone, 0);
    pass(1s);
    EXPECT_TRUE(until([&] { return host.gone == 1; }));
    EXPECT_FALSE(host.send(Channel::input, "x"));
    EXPECT_TRUE(until([&] { return viewer.gone == 1; }));
}

TEST_F(Brokered, ARelayWithoutExtraLanesStillCarriesEverything) {
    exchange.relay.lanes = 2;
    Pc viewer(loop, 1, node, false), host(loop, 2, node, false);
    connect(viewer, host);
    EXPECT_FALSE(host.path->relayed());
    EXPECT_TRUE(host.send(Channel::disk, "файл"));
    EXPECT_TRUE(until([&] { return testing::Value(viewer.heard, Contains(Pair(Channel::disk, "файл"))); }));
}

TEST_F(Brokered, ARefusedTicketIsToldAndDoesNotCountAsARoad) {
    exchange.relay.refusal = "реле занято";
    Pc viewer(loop, 1, node, false), host(loop, 2, node, false);
    viewer.sign_in(false);
    host.sign_in(true);
    viewer.call(host);
    EXPECT_TRUE(until([&] { return !viewer.errors.empty(); }));
    EXPECT_EQ(viewer.errors.front(), "реле занято");
    EXPECT_FALSE(viewer.path->live());
}

TEST_F(Brokered, ASilentNodeAnswersWhenItSpeaksAgain) {
    Pc pc(loop, 1, node);
    pc.sign_in(false);
    node.set_silent(true);
    EXPECT_FALSE(test::drive(loop, within(50ms, pc.link.heartbeat(false, 0))));
    node.set_silent(false);
    EXPECT_TRUE(test::drive(loop, pc.link.heartbeat(false, 0)));
    EXPECT_EQ(test::drive(loop, pc.link.directory())->body.nodes.front().port, node.address().port());
}

TEST_F(Brokered, ManySessionsAtOnce) {
    std::vector<std::unique_ptr<Pc>> pcs;
    for (std::uint8_t i = 0; i < 40; ++i) {
        pcs.push_back(std::make_unique<Pc>(loop, i + 1, node, i % 4 < 2));
        pcs.back()->sign_in(true);
    }
    for (int i = 0; i < 40; i += 2) pcs[i]->call(*pcs[i + 1]);
    EXPECT_TRUE(until([&] { return std::ranges::all_of(pcs, [](const auto& pc) { return pc->road.has_value(); }); }));
    for (int i = 0; i < 40; i += 2) talk(*pcs[i], *pcs[i + 1], std::to_string(i));
}

}  // namespace
