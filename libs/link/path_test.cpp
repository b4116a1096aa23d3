/*
 * Two ends of a session run in one process on one Loop, and the tests check what arrives when the
 * road between them loses, doubles, delays or reroutes datagrams. Neither end knows the other's
 * address: each sends to its side of a RoughRoad, which passes datagrams on to the targets set
 * once both sockets are bound. A listening coroutine per end records what opens, and the tests
 * compare that record with what was sent. Nothing moves unless the loop is run, so sends, changes
 * of faults and runs of the loop must come in the order written.
 */
#include "link/path.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "diag/tasks.h"
#include "link/probe.h"
#include "proto/compact.h"
#include "proto/cursor.h"
#include "proto/input.h"
#include "proto/video.h"
#include "support/rough_road.h"
#include "support/run.h"

using namespace qz;
using namespace qz::link;
using proto::Channel;
using test::RoughRoad;

namespace {

// Both ends must be given this same name and the key below. A probe that carries another session
// gets no answer, as the stranger's test shows.
const std::string session = "lan-0011223344556677";
const Key32 key(ByteArray<32>{1, 2, 3});

struct Message {
    Channel channel;
    std::string text;
    bool operator==(const Message&) const = default;
};
// GoogleTest finds this by argument-dependent lookup, so it must stay in the namespace of Message.
// Without it a failed comparison would not print the channel and text in this form.
void PrintTo(const Message& message, std::ostream* out) { *out << int(message.channel) << " " << message.text; }

// One end of a session, with all that it has heard.
struct End {
    // The address has to be read before the socket is moved into the path. Members are initialised
    // in the order of their declaration, so socket, address and path must stay declared in that
    // order. The listener starts in the body, when the record and the counters exist too; it keeps
    // using this object, so an End must stay where it is.
    End(Loop& loop, const Endpoint& peer, bool initiator)
        : socket(RoughRoad::local_socket(loop)),
          address(socket.local_endpoint()),
          path(PathFollower::lan(std::move(socket), peer, session, key, initiator)) {
        spawn(loop, "end", listen());
    }
    // Runs until receive() says that the path has ended. A packet is counted before anything is
    // known about it, so notices of a lost path and datagrams that do not open raise the count as
    // well, while `heard` grows only by what take_channel accepts.
    Task<> listen() {
        PathPacket packet;
        Bytes plain;
        while (co_await path.receive(packet)) {
            ++packets;
            if (packet.kind == PathPacket::Kind::path_gone) continue;
            // The text is copied because `plain` is used again for the next packet.
            if (auto opened = path.take_channel(packet, plain))
                heard.push_back({opened->channel, std::string(as_text(opened->payload))});
        }
        ended = true;
    }

    // Moved from once the constructor has run; the path owns the live socket.
    UdpSocket socket;
    Endpoint address;
    PathFollower path;
    std::vector<Message> heard;
    // Includes what did not open, so a test can tell that a forged datagram has been dealt with
    // and not merely not arrived yet.
    int packets = 0;
    bool ended = false;
};

// The loop is declared first so that it outlives the road and both ends, whose sockets and tasks
// depend on it. The road comes before the ends because they need its addresses.
struct PathTest : testing::Test {
    Loop loop;
    RoughRoad road{loop};
    // Exactly one end is the initiator. The two flags must differ, as each end has to open what
    // the other sealed and refuse what it sealed itself.
    End viewer{loop, road.address(0), true};
    End host{loop, road.address(1), false};

    PathTest() {
        road.set_target(0, viewer.address);
        road.set_target(1, host.address);
    }
    bool until(const auto& done) { return test::run_until(loop, done); }
    // From an address that neither end knows.
    void stranger_sends(const Endpoint& to, const Bytes& datagram) {
        auto socket = RoughRoad::local_socket(loop);
        socket.send_to(asio::buffer(datagram), to);
    }
};

TEST_F(PathTest, CarriesSealedMessagesBothWays) {
    EXPECT_TRUE(viewer.path.send_channel(Channel::input, as_bytes("key")));
    EXPECT_TRUE(host.path.send_channel(Channel::disk, as_bytes(std::string(1365, 'x'))));
    // A payload has 1 to 1365 bytes: 1365 pass, 1366 are refused, and so is an empty one. A
    // refused message must not show up in the record below.
    EXPECT_FALSE(host.path.send_channel(Channel::disk, as_bytes(std::string(1366, 'x'))));
    EXPECT_FALSE(host.path.send_channel(Channel::disk, {}));
    ASSERT_TRUE(until([&] { return !host.heard.empty() && !viewer.heard.empty(); }));
    EXPECT_THAT(host.heard, testing::ElementsAre(Message{Channel::input, "key"}));
    EXPECT_THAT(viewer.heard, testing::ElementsAre(Message{Channel::disk, std::string(1365, 'x')}));

    // What travels through the control server opens too, once.
    const Bytes sealed = viewer.path.seal_for_server(as_bytes("password"));
    Bytes plain;
    const auto opened = host.path.take_channel(sealed, plain);
    ASSERT_TRUE(opened);
    EXPECT_EQ(as_text(opened->payload), "password");
    // The same bytes a second time are a replay, even though they came by another way than the
    // socket.
    EXPECT_FALSE(host.path.take_channel(sealed, plain));
    EXPECT_FALSE(viewer.path.take_channel(sealed, plain)) << "its own";
}

TEST(Path, RoughRoadLosesAndMixesButNothingIsTakenTwice) {
    Loop loop;
    RoughRoad road(loop, {.lost = 0.05, .doubled = 0.1, .late = 0.1});
    End viewer(loop, road.address(0), true), host(loop, road.address(1), false);
    road.set_target(0, viewer.address);
    road.set_target(1, host.address);

    // Pictures and messages at once. Key frames bring their parity.
    proto::VideoAssembly assembly;
    const Bytes picture(20'000, 5);
    int frames = 0;
    for (std::uint32_t i = 0; i < 50; ++i) {
        Bytes blob;
        ASSERT_TRUE(proto::video_chunks_blob({i, 1, 640, 480, true}, picture, blob));
        EXPECT_TRUE(host.path.send_video(blob, true).taken);
        EXPECT_TRUE(host.path.send_channel(Channel::chat, as_bytes(std::to_string(i))));
        // Lets the road and the receiver work between pictures, so that the 50 pictures do not
        // leave in a single burst. poll_one runs at most one ready handler and does not wait.
        for (int turn = 0; turn < 200; ++turn) loop.poll_one();
    }
    host.path.send_channel(Channel::chat, as_bytes("end"));
    int last = 0;
    // Done when two looks in a row find the same count and it is above 1000. With counts of 1190,
    // 1204 and 1204 the first two looks return false and the third true. The lower bound keeps a
    // pause at the start from passing for the end.
    ASSERT_TRUE(test::run_until(loop, [&] {
        if (std::exchange(last, viewer.packets) != viewer.packets) return false;
        return viewer.packets > 1000;
    }));
    std::set<std::string> chat;
    for (const auto& message : viewer.heard) {
        if (message.channel == Channel::chat) EXPECT_TRUE(chat.insert(message.text).second) << "twice";
        // A frame may be completed by its last chunk or by parity that replaces a lost one, so
        // both kinds are fed to the same assembly, in the order of arrival.
        if (message.channel == Channel::video) frames += assembly.push(as_bytes(message.text)).frame.has_value();
        if (message.channel == Channel::parity) frames += assembly.push_fec(as_bytes(message.text)).frame.has_value();
    }
    // Chat sent with send_channel is not repeated, so some loss is allowed: more than 40 of 51
    // messages, and more than 25 of 50 pictures.
    EXPECT_GT(chat.size(), 40u);
    EXPECT_GT(frames, 25);
}

TEST_F(PathTest, WhatIsSaidSurelyArrivesOnceAndInOrder) {
    road.set_faults({.lost = 0.1});
    std::vector<Message> keys, texts;
    const auto send = [&](std::vector<Message>& all, Channel channel, std::string text) {
        EXPECT_TRUE(viewer.path.send_surely(channel, as_bytes(text)));
        all.push_back({channel, std::move(text)});
    };
    for (int i = 0; i < 20; ++i) {
        send(keys, Channel::input, fmt::format("key {}", i));
        send(texts, Channel::clipboard, fmt::format("text {}", i));
        test::live(loop, 150ms, 10ms);
    }
    // For ten seconds nothing gets through, so this text can arrive only by being repeated after
    // the road is back.
    road.set_faults({.lost = 1});
    send(texts, Channel::clipboard, "while the road is closed");
    test::live(loop, 10s, 100ms);
    road.set_faults({});
    const auto heard = [&](Channel channel) {
        std::vector<Message> found;
        std::ranges::copy_if(host.heard, std::back_inserter(found),
                             [&](auto& each) { return each.channel == channel; });
        return found;
    };
    // Probes go out at each look, so that the ends can find out that the road carries again.
    const auto settled = [&] {
        viewer.path.send_probes();
        return heard(Channel::clipboard).size() == texts.size();
    };
    EXPECT_TRUE(test::live_until(loop, settled, 5s, 100ms));
    // Time for a late second copy to arrive, which would make the comparisons below fail.
    test::live(loop, 5s, 100ms);
    // Keys must come in the order they were typed; for the clipboard texts only completeness and
    // the absence of doubles are checked.
    EXPECT_EQ(heard(Channel::input), keys);
    EXPECT_THAT(heard(Channel::clipboard), testing::UnorderedElementsAreArray(texts));
}

TEST_F(PathTest, WhatIsSaidSurelyArrivesThoughMuchElseWentAfterIt) {
    // Starts the listeners before the road closes.
    loop.poll();
    road.set_faults({.lost = 1});
    EXPECT_TRUE(viewer.path.send_surely(Channel::control, as_bytes("surely")));
    loop.poll();
    road.set_faults({});
    // The first message is lost, then 301 later ones pass it, the last on its own channel. Its
    // repeat must still be accepted, however far the receiver has moved on. Polling every 16
    // pieces keeps the datagrams from piling up in a socket buffer, where UDP would drop them.
    for (int i = 0; i < 300; ++i) {
        EXPECT_TRUE(viewer.path.send_channel(Channel::disk, as_bytes("piece")));
        if (i % 16 == 0) loop.poll();
    }
    EXPECT_TRUE(viewer.path.send_channel(Channel::control, as_bytes("later")));
    EXPECT_TRUE(test::live_until(
        loop, [&] { return testing::Value(host.heard, testing::Contains(Message{Channel::control, "surely"})); }, 1s,
        10ms));
}

TEST_F(PathTest, PiecesThatARoadSwallowedArriveWhenItIsBack) {
    const Message piece{Channel::control, "output"};
    road.set_faults({.lost = 1});
    EXPECT_TRUE(viewer.path.send_repeatedly(piece.channel, as_bytes(piece.text)));
    test::live(loop, 30s, 100ms);
    // With no sign from the peer there is no room left, which tells a sender of repeated pieces to
    // hold back. The piece already accepted is still kept.
    EXPECT_EQ(viewer.path.repeated_room(), 0u);
    road.set_faults({});
    const auto arrived = [&] {
        viewer.path.send_probes();
        return std::ranges::count(host.heard, piece) > 0;
    };
    EXPECT_TRUE(test::live_until(loop, arrived, 5s, 100ms));
    // Further copies may still be under way, and the receiver must take just one.
    test::live(loop, 5s, 100ms);
    EXPECT_EQ(std::ranges::count(host.heard, piece), 1);
}

// As over a wireless network, while the other PC sends pictures and the person here types, copies and runs commands,
// and moves the pointer to see whether it still follows.
TEST_F(PathTest, WhatIsSaidWhileARoadIsAwayForAMomentArrives) {
    const Bytes move = proto::pack<proto::InputEvent>(proto::input::PointerMove{1, 1});
    const std::vector<Message> messages{
        {Channel::clipboard, "copied"},
        {Channel::control, "output"},
        {Channel::input, std::string(as_text(proto::pack<proto::InputEvent>(proto::input::Key{16, false})))},
        {Channel::input, std::string(as_text(proto::pack<proto::InputEvent>(proto::input::Key{65, false})))}};
    // Sends a round of ordinary traffic both ways every 40 ms. The pointer moves are not kept for
    // repetition; they are other traffic on the channel that the key messages use.
    const auto live = [&](Clock::duration time) {
        for (const auto end = Clock::now() + time; Clock::now() < end; test::live(loop, 40ms, 20ms)) {
            viewer.path.send_probes();
            for (int i = 0; i < 3; ++i) viewer.path.send_channel(Channel::input, move);
            host.path.send_channel(Channel::video, as_bytes("picture"));
        }
    };
    // The absences differ in length so that the road returns at different points of the
    // repetition. Each starts after half a second of working traffic and with an empty record, so
    // one round does not decide the next.
    for (const auto away : {200ms, 500ms, 800ms, 1100ms, 1400ms, 1700ms, 3000ms}) {
        live(500ms);
        host.heard.clear();
        road.set_faults({.lost = 1});
        for (const auto& [channel, text] : messages)
            EXPECT_TRUE(channel == Channel::control ? viewer.path.send_repeatedly(channel, as_bytes(text))
                                                    : viewer.path.send_surely(channel, as_bytes(text)));
        live(away);
        road.set_faults({});
        live(2s);
        // The moves and the signs of life vary in number, so they are taken out before the exact
        // comparison.
        std::erase_if(host.heard, [&](const Message& message) {
            return message.channel == Channel{} || message.text == as_text(move);  // signs of life
        });
        EXPECT_THAT(host.heard, testing::UnorderedElementsAreArray(messages)) << away / 1ms << " ms";
    }
}

// As a program does that fills in a form.
TEST_F(PathTest, KeysThatAreTypedAllAtOnceDoNotFloodTheRoad) {
    const int before = host.packets;
    // 200 keys, each pressed and released, make 400 messages, with the codes 65 to 90 in turn. The
    // loop runs only after every fourth key, so eight messages are waiting at a time.
    for (std::uint16_t i = 0; i < 200; ++i) {
        for (const bool down : {true, false})
            EXPECT_TRUE(viewer.path.send_surely(
                Channel::input, proto::pack<proto::InputEvent>(proto::input::Key{std::uint16_t(65 + i % 26), down})));
        if (i % 4 == 0) loop.poll();
    }
    test::live(loop, 5s, 10ms);
    EXPECT_EQ(host.heard.size(), 400u);
    // Fewer than 2000 packets for 400 messages: on average less than five for each, with repeats
    // and all other traffic counted in.
    EXPECT_LT(host.packets - before, 400 * 5);
}

TEST_F(PathTest, OnlyWhatALaterMessageMakesUpForIsLeftOutWhenTheRoadIsBack) {
    using namespace proto::control;
    namespace terminal = proto::terminal;
    road.set_faults({.lost = 1});
    std::vector<Message> messages;
    const auto say = [&](const proto::ControlMessage& message) {
        EXPECT_TRUE(host.path.send_control(message));
        messages.push_back({Channel::control, std::string(as_text(proto::pack(message)))});
    };
    // Sent, but then taken off the expected list: the later consent for the same id 7, with 0 in
    // place of 300, makes up for it. The two KillProcess messages name different processes, so
    // neither replaces the other and both must arrive.
    say(Terminal{terminal::Consent{{7}, 300}});
    messages.clear();
    say(Terminal{terminal::Status{1, 5, {}}});
    say(Terminal{terminal::Consent{{7}, 0}});
    say(KillProcess{10});
    say(KillProcess{11});
    test::live(loop, 3s, 100ms);
    road.set_faults({});
    test::live(loop, 1s, 20ms);
    EXPECT_THAT(viewer.heard, testing::UnorderedElementsAreArray(messages));
}

TEST_F(PathTest, SoundThatNobodyHearsPushesNothingElseAside) {
    road.set_faults({.lost = 1});
    EXPECT_TRUE(host.path.send_surely(Channel::clipboard, as_bytes("copied")));
    // About 21 seconds of sound on a closed road. Whether a sound packet is accepted does not
    // matter here, so the result is not checked; the clipboard text said before them must still be
    // kept.
    for (int i = 0; i < 700; ++i) {
        host.path.send_repeatedly(Channel::sound, as_bytes("sound"));
        test::live(loop, 30ms, 30ms);
    }
    road.set_faults({});
    const auto arrived = [&] {
        host.path.send_probes();
        return testing::Value(viewer.heard, testing::Contains(Message{Channel::clipboard, "copied"}));
    };
    EXPECT_TRUE(test::live_until(loop, arrived, 5s, 100ms));
}

// As a command prints, while the two PCs measure the road.
TEST_F(PathTest, ALongRowOfPiecesSurvivesARoadThatGoesAway) {
    std::size_t sent = 0;
    const auto live = [&](Clock::duration time) {
        for (const auto end = Clock::now() + time; Clock::now() < end; test::live(loop, 40ms, 20ms)) {
            viewer.path.send_probes();
            host.path.send_probes();
            host.path.send_control(proto::control::QualityProbe{1});
            // The room is read once per round and then used up completely, so each promised place
            // must really be accepted. Numbering the pieces lets a gap be found later.
            for (auto room = host.path.repeated_room(); room; --room)
                EXPECT_TRUE(host.path.send_repeatedly(Channel::control, as_bytes(fmt::format("!{}", sent++))));
        }
    };
    live(1s);
    road.set_faults({.lost = 1});
    live(15s);
    road.set_faults({});
    live(3s);
    std::set<std::string> heard;
    for (const auto& message : viewer.heard)
        if (message.text.starts_with('!')) heard.insert(message.text);
    std::vector<std::size_t> missing;
    // Adding 12 to i instead of subtracting it from `sent` keeps the unsigned arithmetic from
    // wrapping when few were sent. With 300 sent, pieces 0 to 287 are checked.
    for (std::size_t i = 0; i + 12 < sent; ++i)  // the last ones may be under way
        if (!heard.contains(fmt::format("!{}", i))) missing.push_back(i);
    EXPECT_THAT(missing, testing::IsEmpty());
    // Without this the test would pass even if there had hardly ever been room to send.
    EXPECT_GT(sent, 200u);
}

TEST_F(PathTest, SoundArrivesWholeAndHoldsUpNothingElse) {
    road.set_faults({.lost = 0.02});
    constexpr std::size_t packets = 200;
    for (std::size_t i = 0; i < packets; ++i) {
        EXPECT_TRUE(host.path.send_repeatedly(Channel::sound, as_bytes(std::to_string(i))));
        // The loop must be restarted because an earlier run may have left it stopped. It gets 1 ms
        // of real time for the sockets; then the clock jumps by 30 ms, and the timers have to be
        // woken to notice that.
        loop.restart(), loop.run_for(1ms);
        advance_clock(30ms);
        wake_timers(loop);
    }
    EXPECT_GT(host.path.repeated_room(), 0u);
    // A busy machine sends other packets at other moments, and one may lose both its copies.
    EXPECT_TRUE(until([&] { return viewer.heard.size() >= packets - 1; }));
}

// Each shape is 24 × 24 × 4 = 2304 bytes and is cut into three pieces. Under loss all three must
// arrive once; a shape that has been replaced before any piece got through must not arrive at all.
TEST_F(PathTest, APointersShapeArrivesWholeOrNotAtAll) {
    const auto send = [&](std::uint16_t shape, double lost) {
        road.set_faults({.lost = lost});
        const auto pieces = proto::cursor_shape_chunks({.shape = shape, .width = 24, .height = 24}, Bytes(24 * 24 * 4));
        EXPECT_EQ(pieces.size(), 3u);
        for (const auto& piece : pieces) EXPECT_TRUE(viewer.path.send_surely(Channel::cursor, piece));
    };
    std::map<int, int> pieces, expected;
    for (std::uint16_t shape = 1; shape <= 20; ++shape) {
        send(shape, 0.2);
        test::live(loop, 500ms, 10ms);
        expected[shape] = 3;
    }
    send(100, 1);
    // Sends shape 100 into the closed road. Without this poll its first copies could still be
    // waiting when the road opens for shape 101.
    loop.poll();
    send(101, 0);  // after this the one before would be wrong
    test::live(loop, 1s, 10ms);
    expected[101] = 3;
    // Shape 100 has no entry in `expected`, so a single piece of it would make the maps differ, as
    // would a count of 2 or 4 for another shape.
    for (const auto& message : host.heard) ++pieces[proto::unpack<proto::CursorPiece>(as_bytes(message.text))->shape];
    EXPECT_EQ(pieces, expected);
}

TEST_F(PathTest, LastWordsArriveThoughThePathIsGone) {
    loop.poll();
    road.set_faults({.lost = 1});
    viewer.path.send_control(proto::control::HangUp{});
    {
        // The follower is destroyed at the closing brace, while the road still loses everything.
        // The message can then arrive only because the tasks share ownership of the state and go
        // on repeating without the follower.
        const PathFollower gone = std::move(viewer.path);
    }
    loop.poll();
    road.set_faults({});
    EXPECT_TRUE(test::live_until(loop, [&] { return !host.heard.empty(); }, 1s, 10ms));
}

TEST_F(PathTest, FollowsThePeerToANewPort) {
    const auto exchange = [&](const std::string& text) {
        viewer.path.send_channel(Channel::chat, as_bytes(text));
        return until([&] { return !host.heard.empty() && host.heard.back().text == text; });
    };
    ASSERT_TRUE(exchange("before"));
    road.change_port(1);
    ASSERT_TRUE(exchange("after"));
    // The host has challenged the new port; once answered, its own messages arrive there.
    ASSERT_TRUE(until([&] {
        host.path.send_channel(Channel::chat, as_bytes("reply"));
        return !viewer.heard.empty();
    }));
}

TEST_F(PathTest, FollowsAViewerWhoOnlyWatchesToANewPort) {
    viewer.path.send_channel(Channel::chat, as_bytes("hello"));
    ASSERT_TRUE(until([&] { return !host.heard.empty(); }));
    road.change_port(1);
    // The viewer sends nothing but probes after the move, so those alone must lead the host to the
    // new port.
    EXPECT_TRUE(test::live_until(
        loop,
        [&] {
            viewer.path.send_probes();
            host.path.send_channel(Channel::chat, as_bytes("picture"));
            return !viewer.heard.empty();
        },
        3s, 100ms));
}

// As a command prints, while the viewer's PC takes another network.
TEST_F(PathTest, NothingOfARowIsLostWhenThePeerMoves) {
    viewer.path.send_channel(Channel::chat, as_bytes("hello"));
    ASSERT_TRUE(until([&] { return !host.heard.empty(); }));
    road.change_port(1);
    std::vector<std::string> sent;
    for (const auto end = Clock::now() + 4s; Clock::now() < end; test::live(loop, 40ms, 20ms)) {
        viewer.path.send_probes();
        host.path.send_probes();
        // One piece per round at most, and only when there is room. The text is stored first and
        // sent from the vector, and its number is the size before it was added: "!0", then "!1".
        if (host.path.repeated_room())
            EXPECT_TRUE(host.path.send_repeatedly(Channel::control,
                                                  as_bytes(sent.emplace_back(fmt::format("!{}", sent.size())))));
    }
    test::live(loop, 1s, 20ms);
    std::vector<std::string> heard;
    for (const auto& message : viewer.heard) heard.push_back(message.text);
    // Compares the whole lists, so a piece that arrives twice fails the test just as a missing one
    // does.
    EXPECT_THAT(heard, testing::UnorderedElementsAreArray(sent));
}

TEST_F(PathTest, AStrangerMovesNothingAndOpensNothing) {
    viewer.path.send_channel(Channel::chat, as_bytes("hello"));
    ASSERT_TRUE(until([&] { return host.heard.size() == 1; }));

    auto stranger = RoughRoad::local_socket(loop);
    // Waits until the host has received the datagram, which it counts even if it cannot use it.
    // The later check for an answer would otherwise prove nothing.
    const auto send = [&](const Bytes& datagram) {
        const int before = host.packets;
        stranger.send_to(asio::buffer(datagram), host.address);
        ASSERT_TRUE(until([&] { return host.packets > before; }));
    };
    Bytes forged(60, 0);
    std::copy_n("qz-sess-1", 9, forged.begin());
    // The right opening bytes but nothing sealed behind them. After it come replies to questions
    // the host did not ask the stranger, and a probe for another session.
    send(forged);
    send(encode_probe({Probe::probe_reply, 0, session}));
    send(encode_probe({Probe::challenge_reply, 7, session}));
    send(encode_probe({Probe::probe, 0, "another"}));
    // An empty socket then reports would_block at once; a blocking receive would hang, since no
    // answer is expected.
    stranger.non_blocking(true);
    Bytes answer(100);
    boost::system::error_code error;
    stranger.receive(asio::buffer(answer), 0, error);
    EXPECT_EQ(error, asio::error::would_block) << "no challenge, no answer";

    // Arrives at the viewer only if the host still sends to the old address.
    host.path.send_channel(Channel::chat, as_bytes("still here"));
    ASSERT_TRUE(until([&] { return viewer.heard.size() == 1; }));
    EXPECT_EQ(host.heard.size(), 1u);
}

TEST_F(PathTest, EndsItsReceiverWhenItGoes) {
    // Lets the listener reach its wait in receive(), so that the path goes away under a waiting
    // receiver.
    loop.poll();
    EXPECT_FALSE(viewer.ended);
    {
        const PathFollower gone = std::move(viewer.path);
    }
    ASSERT_TRUE(until([&] { return viewer.ended; }));
}

TEST(Probe, HasItsBytesAndItsLimits) {
    // Ten bytes of prefix, one for the kind, eight for the number with the high byte first, then
    // the session: 10 + 1 + 8 + 1 = 20. The length is spelled out because the literal contains
    // zero bytes. A plain probe carries no number, hence 10 + 1 + 1 = 12.
    const auto bytes = encode_probe({Probe::challenge, 0x0102, "s"});
    EXPECT_EQ(as_text(bytes), std::string_view("qz-probe-1\2\0\0\0\0\0\0\1\2s", 20));
    EXPECT_EQ(encode_probe({Probe::probe, 0, "s"}).size(), 12u);
    const auto reads = [](std::string_view rest) {
        return read_probe(as_bytes("qz-probe-1" + std::string(rest))).has_value();
    };
    // The session has 1 to 64 bytes, so 64 pass, while 65 and none are refused. Also refused are
    // the unknown kind 4, the bytes C3 28, which are not valid UTF-8, and a challenge that ends
    // after its number.
    EXPECT_TRUE(reads(std::string("\0s", 2)));
    EXPECT_TRUE(reads(std::string(1, '\1') + std::string(64, 's')));
    EXPECT_FALSE(reads(std::string(1, '\1') + std::string(65, 's')));
    EXPECT_FALSE(reads(std::string(1, '\0')));
    EXPECT_FALSE(reads("\4s"));
    EXPECT_FALSE(reads("\1\xC3\x28"));
    EXPECT_FALSE(reads(std::string("\2\0\0\0\0\0\0\0\1", 9)));
}

}  // namespace
