// Paths that the control server leads. The server here is the test: it answers requests and sends pushes.
#include <gmock/gmock.h>

#include <deque>

#include "diag/tasks.h"
#include "link/path.h"
#include "proto/keys.h"
#include "support/network.h"
#include "support/rough_road.h"
#include "support/run.h"
#include "support/sign.h"

using namespace qz;
using namespace qz::link;
using namespace proto::wire;

namespace {

const std::string session = "s1";

// A relay of two ends within this process.
class FakeRelay : public PathRelay {
public:
    // Indexed by the receiving end: bodies[1] holds what end 0 sent and end 1 has yet to take, and
    // wake[1] tells end 1 of it. The relays only refer to this, so it must outlive them.
    struct Wires {
        std::deque<Bytes> bodies[2];
        std::function<void()> wake[2];
    };
    FakeRelay(Wires& wires, int end) : wires_(wires), end_(end) {}
    bool send(Lane, ByteView datagram) override {
        // A lost relay refuses the datagram. One that swallows reports success and drops it, so
        // the sender believes that it is under way. With both set, lost wins.
        if (is_lost || swallows) return !is_lost;
        wires_.bodies[1 - end_].emplace_back(datagram.begin(), datagram.end());
        // The body is queued before the call, so that whoever is woken finds it. An end that has
        // not joined yet has no callback, and its bodies wait in the queue.
        if (wires_.wake[1 - end_]) wires_.wake[1 - end_]();
        return true;
    }
    // A number that the relay test can recognise when it asks the path for its room.
    std::size_t bulk_room() const override { return 7; }
    bool next_body(Bytes& body) override {
        auto& bodies = wires_.bodies[end_];
        if (bodies.empty()) return false;
        body = std::move(bodies.front());
        bodies.pop_front();
        return true;
    }
    bool lost() const override { return is_lost; }
    VideoWriter* video_writer() override { return nullptr; }

    // Shared by all relays of the process, so a relay joined later obeys them too. A test that
    // sets one has to clear it before it expects the next relay to carry anything.
    static inline bool is_lost = false, swallows = false;

private:
    Wires& wires_;
    int end_;
};

const test::Signer first_device({1}), second_device({2});

// The lambda keeps a reference to the device, which therefore has to outlive the path. The two
// global devices do.
DeviceSigner signer(const test::Signer& device) {
    return {device.public_key(), [&device](ByteView message) -> Result<Bytes> {
                const auto signature = device.sign(message);
                return Bytes(signature.begin(), signature.end());
            }};
}

// One PC with its path, all its requests, and what it reported.
struct End {
    // The role follows from the identity of the object: only an End built with first_device itself
    // is the initiator. The callbacks hold `this`, so an End must stay where it was built.
    End(Loop& loop, const test::Signer& device, std::function<Wire(const Wire&)> answer, JoinRelay join = {},
        bool direct = true)  // the first device asks for the session
        : device(device),
          answer(std::move(answer)),
          path(loop, PathSetup{.is_initiator = &device == &first_device,
                               .device = signer(device),
                               .ask = [this](Wire request) { return ask(std::move(request)); },
                               .report = [this](Result<PathOutcome> outcome) { reports.push_back(outcome); },
                               .direct_allowed = direct,
                               .relay_certificate = {1},
                               .join = std::move(join)}) {
        spawn(loop, "end", listen());
    }
    Task<Result<Wire>> ask(Wire request) {
        requests.push_back(request.index());
        // The answer is worked out before the wait below, so whatever the Broker pushes because of
        // a request is queued before the asker has its reply. The post makes sure that the reply
        // comes in a later turn of the loop, as it would from a real server.
        Wire reply = answer(request);
        co_await asio::post(co_await asio::this_coro::executor, asio::use_awaitable);
        co_return reply;
    }
    Task<> listen() {
        PathPacket packet;
        Bytes plain;
        // Runs until receive says that the path has ended. Messages land in `heard` in the order
        // in which they were opened, which the tests on order rely on.
        while (co_await path.receive(packet)) {
            if (packet.kind == PathPacket::Kind::path_gone) ++gone;
            if (const auto opened = path.take_channel(packet, plain)) heard.emplace_back(as_text(opened->payload));
        }
    }
    template <class T>
    int count() const {
        // Requests are kept only by their kind, the index in the variant, so a default T is enough
        // to compare with.
        return int(std::ranges::count(requests, Wire(T()).index()));
    }

    const test::Signer& device;
    std::function<Wire(const Wire&)> answer;
    std::vector<std::size_t> requests;
    std::vector<Result<PathOutcome>> reports;
    std::vector<std::string> heard;
    int gone = 0;
    // Declared last, so the members that its callbacks use are built before it and destroyed after
    // it.
    PathFollower path;
};

// Passes everything on as the real server does.
struct Broker {
    explicit Broker(Loop& loop, bool direct = true) : loop(loop) {
        for (int end : {0, 1})
            ends[end] = std::make_unique<End>(
                loop, end ? second_device : first_device,
                [this, end](const Wire& request) { return answer(end, request); },
                [this, end](RelayTicket, Bytes,
                            std::function<void()> wake) -> Task<Result<std::unique_ptr<PathRelay>>> {
                    // Kept under the number of this end, where the peer's FakeRelay::send looks
                    // for it. Joining again replaces the callback of the former relay.
                    wires.wake[end] = std::move(wake);
                    co_return std::make_unique<FakeRelay>(wires, end);
                },
                direct);
    }
    Wire answer(int end, const Wire& request) {
        const int other = 1 - end;
        if (const auto* commit = std::get_if<ShareCommit>(&request)) push(other, *commit);
        if (const auto* share = std::get_if<KeyShare>(&request)) push(other, *share);
        // With relay_only the end that found a direct path is ordered to the relay, and the other
        // one never hears of that path.
        if (std::holds_alternative<PathLive>(request))
            relay_only ? push(end, UseRelay{session}) : push(other, PathLive{session});
        if (const auto* punch = std::get_if<Punch>(&request)) {
            addresses[end] = punch->addrs;
            auto& last = addresses[end].back();
            if (last.starts_with("0.0.0.0")) last.replace(0, 7, "127.0.0.1");
            // The road gets the real socket as its target, and the peer is offered only an address
            // of the road. No local address is left by which the two could meet around it.
            if (road) {
                road->set_target(end, *parse_endpoint(last));
                addresses[end] = {to_text(road->address(other))};
            }
            // Nothing is pushed until both ends have sent a Punch; then each gets the other's
            // addresses. They stay stored, so a test that searches again over a direct road clears
            // them first, or the first new Punch would be paired with an old socket.
            if (!addresses[other].empty())
                for (int to : {0, 1}) push(to, Peer{session, addresses[1 - to]});
        }
        if (std::holds_alternative<WantRelay>(request)) {
            if (refuses_relay) return Failure{"реле занято"};
            return RelayTicket{session, "relay", 1, {}};
        }
        return HeartbeatAck{};
    }
    // One after the other for each end, like its control plane.
    void push(int end, Wire message) {
        if (end == cut_off) return;
        queues[end].push_back(std::move(message));
        // `busy` allows one worker for each end. A message pushed while an earlier one still waits
        // in on_wire only joins the queue, so an end handles its messages strictly in order.
        if (!std::exchange(busy[end], true)) spawn(loop, "pushes", work(end));
    }
    Task<> work(int end) {
        while (!queues[end].empty()) {
            Wire message = std::move(queues[end].front());
            queues[end].pop_front();
            outcomes[end].push_back(co_await ends[end]->path.on_wire(std::move(message)));
        }
        // There is no wait between the last look at the queue and this line, so a push can't slip
        // in between and be left without a worker.
        busy[end] = false;
    }
    void push_both(const auto& message) {
        for (int end : {0, 1}) push(end, message);
    }
    PathFollower& path(int end) { return ends[end]->path; }

    Loop& loop;
    std::unique_ptr<End> ends[2];
    std::deque<Wire> queues[2];
    bool busy[2] = {};
    std::vector<Result<PathOutcome>> outcomes[2];
    std::vector<std::string> addresses[2];
    bool relay_only = false;  // the answer to a direct path that came too late
    bool refuses_relay = false;
    int cut_off = -1;  // which end gets no pushes
    FakeRelay::Wires wires;
    test::RoughRoad* road = nullptr;  // between the two sockets
};

TEST(PathServer, TwoPathsMeetDirectly) {
    Loop loop;
    Broker broker(loop);
    broker.push_both(SeekPath{session});  // before the key: the search waits for it
    broker.push_both(AgreeKey{session, broker.ends[0]->device.public_key(), broker.ends[1]->device.public_key()});
    ASSERT_TRUE(test::run_until(loop, [&] { return broker.path(0).live() && broker.path(1).live(); }));
    // Equal codes show that both ends derived them from the same session and shares. finish_key
    // leaves the code empty unless the peer's commitment came in time, so six characters also show
    // that neither share was out too early.
    for (int end : {0, 1}) {
        ASSERT_TRUE(broker.path(end).proof());
        EXPECT_EQ(broker.path(end).proof()->device, broker.ends[1 - end]->device.public_key());
        EXPECT_EQ(broker.path(end).proof()->code, broker.path(0).proof()->code);
        EXPECT_EQ(broker.path(end).proof()->code.size(), 6u);
        EXPECT_TRUE(broker.path(end).send_channel(proto::Channel::chat, as_bytes("from " + std::to_string(end))));
    }
    ASSERT_TRUE(
        test::run_until(loop, [&] { return !broker.ends[0]->heard.empty() && !broker.ends[1]->heard.empty(); }));
    EXPECT_THAT(broker.ends[0]->heard, testing::ElementsAre("from 1"));
    EXPECT_THAT(broker.ends[1]->heard, testing::ElementsAre("from 0"));

    // Each end comes up once: by the answer to its own probe, or by the server's word for the peer's.
    ASSERT_TRUE(test::run_until(loop, [&] { return !broker.busy[0] && !broker.busy[1]; }));
    for (int end : {0, 1}) {
        // An end that comes up by PathLive returns `live` from on_wire, and one that heard the
        // peer first reports it from confirm_live. The two lists are joined to show that exactly
        // one of these happened.
        auto outcomes = broker.outcomes[end];
        outcomes.insert(outcomes.end(), broker.ends[end]->reports.begin(), broker.ends[end]->reports.end());
        EXPECT_EQ(std::ranges::count(outcomes, Result<PathOutcome>(PathOutcome::live)), 1) << end;
        EXPECT_TRUE(std::ranges::all_of(outcomes, [](auto& outcome) { return outcome.has_value(); }));
    }
}

// What is said at once must not come to somebody who has no road yet, and drops it.
TEST(PathServer, WhoHearsThePeerHasARoad) {
    Loop loop;
    Broker broker(loop);
    broker.push_both(AgreeKey{session, broker.ends[0]->device.public_key(), broker.ends[1]->device.public_key()});
    ASSERT_TRUE(test::run_until(loop, [&] { return broker.path(0).keyed() && broker.path(1).keyed(); }));
    broker.push(1, SeekPath{session});
    // End 1 now has an open socket and its addresses are with the broker, but no Peer push has
    // gone out, since end 0 has not begun its search.
    ASSERT_TRUE(test::run_until(loop, [&] { return !broker.addresses[1].empty(); }));
    broker.cut_off = 1;  // its server is slow to say where the peer is
    broker.push(0, SeekPath{session});
    ASSERT_TRUE(test::run_until(loop, [&] { return broker.path(0).live(); }));
    // End 1 got neither Peer nor PathLive, and answering the probes did not bring it up. The
    // message of end 0 is what does.
    EXPECT_FALSE(broker.path(1).live());
    EXPECT_TRUE(broker.path(0).send_surely(proto::Channel::clipboard, as_bytes("copied")));
    ASSERT_TRUE(test::run_until(loop, [&] { return !broker.ends[1]->heard.empty(); }));
    EXPECT_TRUE(broker.path(1).live());
}

TEST(PathServer, WhatLeftWithTheOldRoadIsSaidAgainOnTheNextOne) {
    Loop loop;
    Broker broker(loop);
    broker.push_both(AgreeKey{session, broker.ends[0]->device.public_key(), broker.ends[1]->device.public_key()});
    broker.push_both(SeekPath{session});
    ASSERT_TRUE(test::run_until(loop, [&] { return broker.path(0).live() && broker.path(1).live(); }));
    // Otherwise the new Punch of end 1 would be answered at once with the old address of end 0,
    // though end 0 has yet to search.
    for (auto& addresses : broker.addresses) addresses.clear();
    broker.push(1, SeekPath{session});
    ASSERT_TRUE(test::run_until(loop, [&] { return !broker.path(1).live(); }));
    // End 0 still takes its road for a working one, so the message is sent and kept. When the next
    // search succeeds, take_road sets its count of sendings to zero and sends it again.
    EXPECT_TRUE(broker.path(0).send_repeatedly(proto::Channel::control, as_bytes("output")));
    loop.run_for(100ms);  // both copies come to a closed socket
    broker.push(0, SeekPath{session});
    EXPECT_TRUE(test::live_until(loop, [&] { return !broker.ends[1]->heard.empty(); }, 10s));
}

TEST(PathServer, TakesTheRelayAndTellsOnceWhenItIsLost) {
    Loop loop;
    Broker broker(loop, false);
    broker.push_both(AgreeKey{session, broker.ends[0]->device.public_key(), broker.ends[1]->device.public_key()});
    broker.push_both(SeekPath{session});
    ASSERT_TRUE(test::run_until(loop, [&] { return !broker.addresses[0].empty() && !broker.addresses[1].empty(); }));
    EXPECT_THAT(broker.addresses[0], testing::ElementsAre("192.0.2.1:9"));
    EXPECT_FALSE(broker.path(0).can_send());
    broker.push_both(UseRelay{session});
    // The repeat finds a ticket, no socket and a road in use, and on(UseRelay) drops it. So two
    // reports are due in all, one from each end.
    broker.push_both(UseRelay{session});
    ASSERT_TRUE(
        test::run_until(loop, [&] { return broker.ends[0]->reports.size() + broker.ends[1]->reports.size() == 2; }));
    EXPECT_EQ(broker.ends[0]->reports.front(), PathOutcome::relayed);
    EXPECT_EQ(broker.path(0).bulk_room(), 7u);
    EXPECT_TRUE(broker.path(0).send_channel(proto::Channel::input, as_bytes("hello")));
    ASSERT_TRUE(test::run_until(loop, [&] { return broker.ends[1]->heard.size() == 1; }));

    FakeRelay::is_lost = true;
    broker.wires.wake[0]();
    ASSERT_TRUE(test::run_until(loop, [&] { return broker.ends[0]->gone == 1; }));
    // The path is woken a second time with the relay still lost. The count must stay at one,
    // because the loss is told once and not at each wake.
    broker.wires.wake[0]();
    loop.poll();
    EXPECT_EQ(broker.ends[0]->gone, 1);
    EXPECT_TRUE(broker.path(0).lost());
    FakeRelay::is_lost = false;
    broker.push(0, SeekPath{session});
    ASSERT_TRUE(test::run_until(loop, [&] { return !broker.path(0).lost(); }));
    // The new search has only fetched another ticket. Without a direct road or an order to use the
    // relay, the path is not live.
    EXPECT_FALSE(broker.path(0).live());
}

TEST(PathServer, WhatWentDownWithARelayIsSaidAgainOnTheNextRoad) {
    Loop loop;
    Broker broker(loop, false);
    broker.push_both(AgreeKey{session, broker.ends[0]->device.public_key(), broker.ends[1]->device.public_key()});
    ASSERT_TRUE(test::run_until(loop, [&] { return broker.path(0).keyed() && broker.path(1).keyed(); }));
    // Clearing the reports makes the wait look for the outcome of this round. SeekPath drops the
    // old relay and fetches a new ticket, and UseRelay joins with it.
    const auto join = [&] {
        for (const auto& end : broker.ends) end->reports.clear();
        broker.push_both(SeekPath{session});
        broker.push_both(UseRelay{session});
        return test::run_until(loop,
                               [&] { return !broker.ends[0]->reports.empty() && !broker.ends[1]->reports.empty(); });
    };
    const auto say = [&](const std::string& text) {
        EXPECT_TRUE(broker.path(0).send_surely(proto::Channel::clipboard, as_bytes(text)));
    };
    ASSERT_TRUE(join());
    say("arrives");
    const auto& heard = broker.ends[1]->heard;
    ASSERT_TRUE(test::run_until(loop, [&] { return heard.size() == 1; }));
    // Three fates for one row: "under way" and "output" are accepted and vanish, while "in the
    // dark" is refused by a lost relay. send_surely still returns true for the last one, as it
    // keeps messages for the next road when the relay is lost.
    FakeRelay::swallows = true;
    say("under way");
    EXPECT_TRUE(broker.path(0).send_repeatedly(proto::Channel::control, as_bytes("output")));
    FakeRelay::is_lost = true;
    say("in the dark");
    FakeRelay::is_lost = FakeRelay::swallows = false;
    ASSERT_TRUE(join());
    say("after it");
    ASSERT_TRUE(test::run_until(loop, [&] { return heard.size() >= 5; }));
    // take_road sends the kept messages in their first order before "after it" is said. The peer
    // sees "arrives" only once, even if it is sent again.
    EXPECT_THAT(heard, testing::ElementsAre("arrives", "under way", "output", "in the dark", "after it"));
}

TEST(PathServer, ALongRowThatWentDownWithARelayArrivesOverARoadThatLosesSome) {
    Loop loop;
    test::RoughRoad road(loop, {.lost = 0.05});
    Broker broker(loop);
    broker.road = &road;
    broker.push_both(AgreeKey{session, broker.ends[0]->device.public_key(), broker.ends[1]->device.public_key()});
    ASSERT_TRUE(test::run_until(loop, [&] { return broker.path(0).keyed() && broker.path(1).keyed(); }));
    broker.push_both(SeekPath{session});
    // Direct roads are allowed here, so the search fetched no ticket. This order gives up the
    // socket and asks for one before it joins.
    broker.push_both(UseRelay{session});
    const auto relayed = [](const auto& end) {
        return std::ranges::count(end->reports, Result<PathOutcome>(PathOutcome::relayed));
    };
    ASSERT_TRUE(test::run_until(loop, [&] { return std::ranges::all_of(broker.ends, relayed); }));
    // The row has 400 messages and grows to 420 later. Both are below the 512 that a path keeps,
    // so none is pushed out. At no more than 12 in a round on a direct road, the first 400 alone
    // need at least 34 rounds.
    FakeRelay::swallows = true;
    std::vector<std::string> said;
    const auto say = [&] {
        const auto& text = said.emplace_back(std::to_string(said.size()));
        EXPECT_TRUE(broker.path(0).send_surely(proto::Channel::clipboard, as_bytes(text)));
    };
    while (said.size() < 400) say();
    FakeRelay::swallows = false;
    for (auto& addresses : broker.addresses) addresses.clear();
    broker.push_both(SeekPath{session});
    const auto arrived = [&] {
        // The test does the work of a timer here: send_probes looks for the peer until the path is
        // live, and then watches the road for silence.
        for (int end : {0, 1}) broker.path(end).send_probes();
        // New messages come while old ones still wait for their first sending. others_first holds
        // them back, since the peer would refuse the old ones after too many later ones.
        if (broker.path(0).loses() && broker.path(0).live() && said.size() < 420) say();  // newer ones
        return broker.ends[1]->heard.size() == said.size();
    };
    EXPECT_TRUE(test::live_until(loop, arrived, 10s, 20ms)) << broker.ends[1]->heard.size();
    // Lost messages are repeated later than their neighbours, so over this road only completeness
    // is promised, not order.
    EXPECT_THAT(broker.ends[1]->heard, testing::UnorderedElementsAreArray(said));
}

TEST(PathServer, WhatIsSaidBeforeTheRelayIsJoinedGoesOverIt) {
    Loop loop;
    Broker broker(loop, false);
    broker.push_both(AgreeKey{session, broker.ends[0]->device.public_key(), broker.ends[1]->device.public_key()});
    broker.push_both(SeekPath{session});
    ASSERT_TRUE(test::run_until(loop, [&] { return !broker.addresses[0].empty() && !broker.addresses[1].empty(); }));
    ASSERT_FALSE(broker.path(0).can_send());
    // There is neither socket nor relay yet, so the message can't go out. send_surely keeps it and
    // returns true, and take_road sends it when the relay is joined.
    EXPECT_TRUE(broker.path(0).send_surely(proto::Channel::clipboard, as_bytes("before")));
    broker.push_both(UseRelay{session});
    ASSERT_TRUE(test::run_until(loop, [&] { return broker.path(0).can_send(); }));
    EXPECT_TRUE(broker.path(0).send_surely(proto::Channel::clipboard, as_bytes("after")));
    ASSERT_TRUE(test::run_until(loop, [&] { return broker.ends[1]->heard.size() == 2; }));
    EXPECT_THAT(broker.ends[1]->heard, testing::ElementsAre("before", "after"));
}

TEST(PathServer, ADirectPathThatComesTooLateIsNotReported) {
    Loop loop;
    Broker broker(loop);
    broker.relay_only = true;
    broker.push_both(AgreeKey{session, broker.ends[0]->device.public_key(), broker.ends[1]->device.public_key()});
    broker.push_both(SeekPath{session});
    // The order for the relay is queued before the reply to PathLive is posted. It gives up the
    // socket, by which confirm_live sees that its news is out of date and stays silent.
    ASSERT_TRUE(test::run_until(loop, [&] { return !broker.ends[0]->reports.empty(); }));
    // Time for a report of the direct path to turn up, if one were still to come.
    loop.run_for(5ms);
    EXPECT_THAT(broker.ends[0]->reports, testing::ElementsAre(Result<PathOutcome>(PathOutcome::relayed)));
}

TEST(PathServer, OffersItsAddressAtHomeBeforeThoseOfManyContainers) {
    const test::Network network;
    if (!network.exists()) GTEST_SKIP() << "networks need all rights";
    network.run([] {
        std::string lines = "ip link set lo up && ip addr add 192.168.1.20 dev lo";
        // With the one at home there are nine private addresses, two more than are offered. Home
        // is the highest and would be cut off if the order were only sorted.
        for (int i = 1; i <= 8; ++i) lines += " && ip addr add 172.17." + std::to_string(i) + ".1 dev lo";
        // The source given with the default route is what main_address reads from its connected
        // socket, and so decides which address counts as home.
        ASSERT_EQ(std::system((lines + " && ip route add default dev lo src 192.168.1.20").c_str()), 0);
        Loop loop;
        Broker broker(loop);
        broker.push_both(SeekPath{session});
        broker.push_both(AgreeKey{session, broker.ends[0]->device.public_key(), broker.ends[1]->device.public_key()});
        ASSERT_TRUE(test::run_until(loop, [&] { return !broker.addresses[0].empty(); }));
        EXPECT_THAT(broker.addresses[0].front(), testing::StartsWith("192.168.1.20:"));
        // Seven private addresses and the one that the server fills in.
        EXPECT_EQ(broker.addresses[0].size(), 8u);
    });
}

TEST(PathServer, AFailedJoinIsTriedAgain) {
    Loop loop;
    int joins = 0;
    FakeRelay::Wires wires;
    End end(
        loop, first_device,
        [](const Wire& request) -> Wire {
            if (std::holds_alternative<WantRelay>(request)) return RelayTicket{session, "relay", 1, {}};
            return HeartbeatAck{};
        },
        [&](RelayTicket, Bytes, std::function<void()>) -> Task<Result<std::unique_ptr<PathRelay>>> {
            // The first two joins fail and the third one works.
            if (++joins > 2) co_return std::make_unique<FakeRelay>(wires, 0);
            co_return fail("реле не ответило на подключение");
        });
    // There is no key, so the search itself does not begin. The push still sets the session,
    // without which UseRelay would be ignored as meant for another one.
    EXPECT_TRUE(test::drive(loop, end.path.on_wire(SeekPath{session})));
    for (const std::size_t tries : {1u, 2u}) {
        // on_wire returns before the join is done, so the failure comes as a report and not as the
        // outcome of the push. The second round shows that a failed join leaves the path open to a
        // new order.
        EXPECT_EQ(test::drive(loop, end.path.on_wire(UseRelay{session})), PathOutcome::unchanged);
        ASSERT_TRUE(test::run_until(loop, [&] { return end.reports.size() == tries; }));
        EXPECT_EQ(end.reports.back().error().text, "реле не ответило на подключение");
        EXPECT_FALSE(end.path.live());
    }
    EXPECT_EQ(joins, 2);
    // The server has to hear of it.
    EXPECT_FALSE(end.path.lost());
    // lose_soon waits five seconds before it gives the road up, so the limit of ten leaves room
    // for it.
    EXPECT_TRUE(test::live_until(loop, [&] { return end.path.lost(); }, 10s, 1s));
    EXPECT_TRUE(test::drive(loop, end.path.on_wire(UseRelay{session})));
    ASSERT_TRUE(test::run_until(loop, [&] { return end.path.can_send(); }));
    EXPECT_FALSE(end.path.lost());
}

TEST(PathServer, ARefusedTicketIsALostRoad) {
    // The two cases ask for the ticket in different places: with a direct road allowed it is
    // on(UseRelay), without one it is begin_seek. Both have to return the refusal and lose the
    // road only after the pause.
    for (const bool direct : {true, false}) {
        Loop loop;
        Broker broker(loop, direct);
        auto& path = broker.path(0);
        broker.refuses_relay = true;
        broker.push_both(AgreeKey{session, broker.ends[0]->device.public_key(), broker.ends[1]->device.public_key()});
        // Waiting for the worker as well makes sure that the last outcome looked at below belongs
        // to the push under test.
        ASSERT_TRUE(test::run_until(loop, [&] { return path.keyed() && !broker.busy[0]; }));
        broker.push(0, direct ? Wire(UseRelay{session}) : Wire(SeekPath{session}));
        ASSERT_TRUE(test::run_until(loop, [&] { return !broker.busy[0]; }));
        EXPECT_EQ(broker.outcomes[0].back().error().text, "реле занято");
        EXPECT_FALSE(path.lost());
        EXPECT_TRUE(test::live_until(loop, [&] { return path.lost(); }, 10s, 1s));
        broker.refuses_relay = false;
        broker.push(0, UseRelay{session});
        ASSERT_TRUE(test::run_until(loop, [&] { return path.can_send(); }));
        EXPECT_FALSE(path.lost());
    }
}

// The peer's half of the agreement, made by hand.
struct Agreement : testing::Test {
    Loop loop;
    bool knows_commitments = true;
    End end{loop, first_device, [this](const Wire& request) -> Wire {
                // on(AgreeKey) takes this reply for that of a server that does not know
                // commitments, and then shows our share without waiting for the peer.
                if (std::holds_alternative<ShareCommit>(request) && !knows_commitments)
                    return Failure{"не то сообщение"};
                return HeartbeatAck{};
            }};
    const test::Signer& peer = second_device;
    const proto::EphemeralKey first = *proto::make_ephemeral_key(), second = *proto::make_ephemeral_key();

    Result<PathOutcome> push(Wire message) { return test::drive(loop, end.path.on_wire(std::move(message))); }
    void agree() { ASSERT_TRUE(push(AgreeKey{session, end.device.public_key(), peer.public_key()})); }
    Wire commit(const proto::EphemeralKey& key) {
        return ShareCommit{session, proto::share_commitment(as_bytes(session), key.share)};
    }
    // Signed by the real device of the peer, so a share made here passes the check of the
    // signature. Whether it fits the commitment is then the only thing that can stop it.
    Wire share(const proto::EphemeralKey& key) {
        return KeyShare{session, key.share, *signer(peer).sign(proto::key_share_bytes(as_bytes(session), key.share))};
    }
    // How often our share has left this end, which is the moment that the order of the agreement
    // is about.
    int shown() { return end.count<KeyShare>(); }
};

TEST_F(Agreement, ShowsTheShareOnlyToAPeerThatIsBound) {
    agree();
    EXPECT_EQ(shown(), 0);
    EXPECT_TRUE(push(commit(first)));
    EXPECT_EQ(shown(), 1);
    EXPECT_TRUE(push(share(first)));
    EXPECT_TRUE(end.path.keyed());
    EXPECT_NE(end.path.proof()->code, "");
}

TEST_F(Agreement, RefusesAShareThatWasNotCommittedTo) {
    // With no agreement yet this is kept as the early commitment. on(AgreeKey) takes it over as
    // one that came in time, which is why our share goes out at once.
    EXPECT_TRUE(push(commit(first)));  // before the agreement begins
    agree();
    EXPECT_EQ(shown(), 1);
    // The push succeeds but changes nothing: our share is out and a commitment is there, so the
    // first one stays. The second share is then measured against it and refused.
    EXPECT_TRUE(push(commit(second)));  // chosen after our share was seen
    const auto refused = push(share(second));
    EXPECT_EQ(refused.error().text, "проверка безопасности: половинка ключа не сошлась с обязательством");
    EXPECT_FALSE(end.path.keyed());
}

TEST_F(Agreement, ALateCommitmentProvesNothing) {
    knows_commitments = false;
    agree();
    // The share is out before any commitment came. The one pushed next is stored as late, so the
    // key is still agreed on, but the code stays empty.
    EXPECT_EQ(shown(), 1);
    EXPECT_TRUE(push(commit(first)));
    EXPECT_TRUE(push(share(first)));
    EXPECT_TRUE(end.path.keyed());
    EXPECT_EQ(end.path.proof()->code, "");
}

TEST_F(Agreement, RefusesForgedSharesAndStrangers) {
    // This end is the initiator, so its own key has to stand first. Neither pair has it there, and
    // the push is refused before a commitment is sent, as the empty list of requests shows.
    for (const auto& [initiator, target] : {std::pair(&peer, &peer), {&peer, &end.device}})  // his roles swapped
        EXPECT_EQ(push(AgreeKey{session, initiator->public_key(), target->public_key()}).error().text,
                  "не сошлась криптография");
    EXPECT_TRUE(end.requests.empty());
    agree();
    auto forged = std::get<KeyShare>(share(first));
    // One changed bit in the signature is enough for finish_key to refuse the share and set no
    // key.
    forged.signature[0] ^= 1;
    EXPECT_EQ(push(forged).error().text, "не сошлась криптография");
    EXPECT_FALSE(end.path.keyed());
}

TEST_F(Agreement, APathMayGoWhileTheServerIsAsked) {
    auto gone = std::make_unique<End>(loop, first_device, [](const Wire&) { return HeartbeatAck{}; });
    // Starts as a success, so the failed outcome at the end can only come from on_wire.
    Result<PathOutcome> outcome = PathOutcome::unchanged;
    bool ended = false;
    const auto push = [&]() -> Task<> {
        outcome = co_await gone->path.on_wire(AgreeKey{session, gone->device.public_key(), peer.public_key()});
        ended = true;
    };
    spawn(loop, "push", push());
    test::run_until(loop, [&] { return gone->requests.size() == 1; });
    {
        // Only the path is moved out and destroyed while its request waits for the reply. The End
        // stays, because its `ask` is still running, and the state lives on in on_wire, which
        // finds it closed and fails.
        const PathFollower dropped = std::move(gone->path);
    }
    ASSERT_TRUE(test::run_until(loop, [&] { return ended; }));
    EXPECT_FALSE(outcome);
}

}  // namespace
