/*
 * Drives a ControlLink against a QUIC server on the same loop, so both ends advance only while a
 * test runs that loop. The fixture's serve coroutine records each request in asked and sends back
 * what the test's answer function gives, or leaves the stream open without a reply. Tests swap
 * answer between calls, send pushes from the node's side and compare error texts. Time limits are
 * reached by moving the clock instead of waiting.
 */
#include "link/control_link.h"

#include <gtest/gtest.h>

#include "diag/tasks.h"
#include "link/frames.h"
#include "support/run.h"
#include "support/serve.h"

using namespace qz;
using namespace qz::link;
using test::drive;
namespace wire = proto::wire;

namespace {

const Bytes certificate = test::trust_file("control.cert.der");

proto::PublicKey server_key() {
    proto::PublicKey key;
    // The copy has no bound of its own, so the file must not be longer than the key.
    std::ranges::copy(test::trust_file("server.ed25519.pub"), key.begin());
    return key;
}

// A node that answers as the test says; nothing means that it keeps silent.
struct ControlLinkTest : testing::Test {
    // Declared first and so destroyed last: the server, connections and streams below run on it.
    Loop loop;
    quic::Server server = test::serve(loop, "control");
    quic::Connection served;
    std::vector<Wire> asked;
    std::function<std::optional<Wire>(const Wire&)> answer = [](const Wire&) { return wire::HeartbeatAck{}; };
    // Unanswered streams are kept here, so that they stay open while the link waits.
    std::vector<quic::Stream> silent;
    // Signs with 64 zero bytes, which is enough since this node checks no signature.
    const DeviceSigner device{{}, [](ByteView) -> Result<Bytes> { return Bytes(64); }};
    ControlLink link;

    void SetUp() override {
        link = *drive(loop, ControlLink::open(device, server.address(), "localhost", certificate, server_key()));
        served = *drive(loop, server.accept());
        // Spawned only after `served` is set, because the coroutine accepts from it at once.
        spawn(loop, "node", serve());
    }
    Task<> serve() {
        for (;;) {
            auto stream = co_await served.accept();
            if (!stream) co_return;
            Bytes body;
            // Recorded before it is answered, so requests met with silence count in asked too.
            asked.push_back(*co_await read_msg_into(*stream, body));
            if (const auto reply = answer(asked.back())) {
                EXPECT_TRUE(co_await write_msg(*stream, *reply));
                stream->finish();
            } else {
                silent.push_back(std::move(*stream));
            }
        }
    }
    // Each push gets a one-way stream of its own, as the link expects.
    Task<> push(Wire message) {
        auto stream = *co_await served.open(quic::Kind::one_way);
        EXPECT_TRUE(co_await write_msg(stream, message));
        stream.finish();
    }
    template <class T>
    T drive_for(Clock::duration time, Task<T> task) {
        // The spawned coroutine writes here by reference, so this frame has to stay until the
        // value is set.
        std::optional<T> result;
        spawn(loop, "asking", [](Task<T> task, std::optional<T>& result) -> Task<> {
            result = co_await std::move(task);
        }(std::move(task), result));
        // Lets the request reach the node and the limit start; the check after it shows that
        // nothing ended early.
        loop.run_for(20ms);
        EXPECT_FALSE(result);
        // The clock jumps first and the timers are woken after it, or they would see the old time.
        advance_clock(time);
        wake_timers(loop);
        EXPECT_TRUE(test::run_until(loop, [&] { return result.has_value(); }));
        return std::move(*result);
    }
};

// Empty for success, so one table column can hold both outcomes.
std::string text_of(const auto& result) { return result ? "" : result.error().text; }

TEST_F(ControlLinkTest, JudgesReplies) {
    using Reply = Wire (*)();
    const Reply ack = [] { return Wire(wire::HeartbeatAck{}); },
                refusal = [] { return Wire(wire::Failure{"нет прав"}); },
                welcome = [] { return Wire(wire::HelloAccepted{}); },
                other = [] { return Wire(wire::Consent{"s1", true}); };
    const std::string odd = "не то сообщение: Consent { session_id: \"s1\", allow: true }";
    // The right answer depends on the request: HeartbeatAck satisfies a heartbeat, but hello wants
    // HelloAccepted and calls the ack a wrong message.
    const struct {
        std::function<Task<Result<>>()> ask;
        Reply reply;
        std::string error;
    } cases[] = {
        {[&] { return link.heartbeat(true, 5); }, ack, ""},
        {[&] { return link.heartbeat(true, 5); }, refusal, "нет прав"},
        {[&] { return link.hangup("s1"); }, other, odd},
        {[&] { return link.relay_data("s1", {1, 2}); }, ack, ""},
        {[&] { return link.hello("123456789"); }, welcome, ""},
        {[&] { return link.hello("123456789"); }, refusal, "нет прав"},
        {[&] { return link.hello("123456789"); }, ack, "не то сообщение: HeartbeatAck"},
    };
    for (const auto& one : cases) {
        // Refers to the current row, so it is replaced in every round and once more after the
        // loop.
        answer = [&](const Wire&) { return one.reply(); };
        EXPECT_EQ(text_of(drive(loop, one.ask())), one.error);
    }
    answer = [](const Wire&) { return wire::ConnectElsewhere{"node2", 5}; };
    EXPECT_EQ((*drive(loop, link.path_down("s1")))->control_host, "node2");
}

TEST_F(ControlLinkTest, ASilentNodeCostsOneRequestItsTimeAndNotTheLink) {
    answer = [](const Wire&) { return std::nullopt; };
    EXPECT_EQ(text_of(drive_for(15s, link.heartbeat(false, 0))), "сервер не ответил вовремя");
    // The same link answers again: the lapsed request took only its own stream with it.
    answer = [](const Wire&) { return wire::HeartbeatAck{}; };
    EXPECT_TRUE(drive(loop, link.heartbeat(false, 0)));
}

TEST_F(ControlLinkTest, OlderNodesAreAskedInTheirWay) {
    // Plays a node that knows only the oldest form and keeps silent on the rest.
    answer = [](const Wire& asked) -> std::optional<Wire> {
        if (std::holds_alternative<wire::AddressPut>(asked)) return wire::HeartbeatAck{};
        return std::nullopt;
    };
    std::optional<Result<Wire>> reply;
    spawn(loop, "save", [](Task<Result<Wire>> task, auto& reply) -> Task<> {
        reply = co_await std::move(task);
    }(link.address_save_grouped("123456789", "касса", "у окна", "g1"), reply));
    // One round for each newer form: AddressPut3 lapses after 2 s, then AddressPut2 after another
    // 2 s.
    for (int i = 0; i < 2; ++i) {
        loop.run_for(20ms);
        EXPECT_FALSE(reply);
        advance_clock(2s);
        wake_timers(loop);
    }
    EXPECT_TRUE(test::run_until(loop, [&] { return reply.has_value(); }));
    // Three requests for one save: the two that lapsed and the AddressPut that was answered.
    EXPECT_EQ(asked.size(), 3u);

    // The link remembers.
    EXPECT_TRUE(drive(loop, link.address_save("123456789", "касса", "у окна")));
    // Nothing is sent for this or the book below, since the silence on AddressPut3 has switched
    // group requests off.
    EXPECT_FALSE(drive(loop, link.group_put("g1", "магазин"))->has_value());
    EXPECT_FALSE(drive(loop, link.address_book4())->has_value());
    // Only address_save added a request, and it went straight to AddressPut.
    EXPECT_EQ(asked.size(), 4u);
}

TEST_F(ControlLinkTest, GroupsAndBooksWithinTheirLimits) {
    // The largest book that still passes; one more row, below, turns the reply into an error.
    answer = [](const Wire&) { return wire::AddressBook4{std::vector<proto::AddressRow4>(4096), {}}; };
    EXPECT_EQ((*drive(loop, link.address_book4()))->rows.size(), 4096u);
    answer = [](const Wire&) { return wire::AddressBook4{std::vector<proto::AddressRow4>(4097), {}}; };
    EXPECT_EQ(text_of(drive(loop, link.address_book4())), "не тот ответ книги групп");
    answer = [](const Wire&) { return wire::Failure{"нет"}; };
    // A refusal comes through as a value here, while address_book4 would make it an error.
    EXPECT_TRUE(drive(loop, link.group_remove("g"))->has_value());
}

TEST_F(ControlLinkTest, GivesTheSpecialistsNameFirst) {
    std::string name;
    // The letter takes two bytes in UTF-8, so the name has 50 characters in 100 bytes. Cut to 40
    // characters it has the 80 bytes checked below, without the leading spaces.
    for (int i = 0; i < 50; ++i) name += "ж";
    EXPECT_TRUE(drive(loop, link.connect_named("123456789", "  " + name)));
    EXPECT_TRUE(drive(loop, link.connect_named("123456789", "   ")));
    // A claim and a connect for the first call, only a connect for the blank name.
    ASSERT_EQ(asked.size(), 3u);
    EXPECT_EQ(std::get<wire::NameClaim>(asked[0]).name.size(), 80u);
    EXPECT_TRUE(std::holds_alternative<wire::Connect>(asked[1]) && std::holds_alternative<wire::Connect>(asked[2]));
}

TEST_F(ControlLinkTest, PushesComeInOrderAndThenTheReasonOfTheEnd) {
    EXPECT_FALSE(link.push_backlog());
    // More than the 16 that the link queues, so the rest must wait with the node and still come in
    // order.
    for (int i = 0; i < 40; ++i) drive(loop, push(wire::SeekPath{std::to_string(i)}));
    EXPECT_TRUE(test::run_until(loop, [&] { return link.push_backlog(); }));
    for (int i = 0; i < 30; ++i)
        EXPECT_EQ(std::get<wire::SeekPath>(*drive(loop, link.next_push())).session_id, std::to_string(i));
    // With 30 taken, the last 10 fit into the queue. They must be read before the node closes, or
    // they would be lost with the connection.
    loop.run_for(20ms);
    served.close("обслуживание");
    // What was queued is still handed out after the closing, and only then the reason.
    for (int i = 30; i < 40; ++i) EXPECT_TRUE(drive(loop, link.next_push()));
    EXPECT_EQ(text_of(drive(loop, link.next_push())), "соединение закрыто другой стороной: обслуживание");
    // The queue is empty by now; the ended reading alone keeps this true.
    EXPECT_TRUE(link.push_backlog());
}

TEST_F(ControlLinkTest, NothingOfALinkStaysWhenItGoes) {
    // Counts the copies of the signer: this pointer, the one in `device`, and a third in the
    // link's state for as long as that lives.
    const auto key = std::make_shared<int>();
    const DeviceSigner device{{}, [key](ByteView) { return Result<Bytes>(); }};
    link = *drive(loop, ControlLink::open(device, server.address(), "localhost", certificate, server_key()));
    served = *drive(loop, server.accept());
    // Leaves the reader waiting on a full queue, where only the signal from the destructor can
    // wake it to let go of the state.
    for (int i = 0; i < 20; ++i) drive(loop, push(wire::SeekPath{}));  // more than it takes unasked
    loop.run_for(20ms);
    link = ControlLink();
    EXPECT_TRUE(test::run_until(loop, [&] { return key.use_count() == 2; }));  // `device` and this
}

TEST_F(ControlLinkTest, ABadPushEndsTheReading) {
    drive(loop, [&]() -> Task<> {
        auto stream = *co_await served.open(quic::Kind::one_way);
        // Two bytes and then the end of the stream: a frame cut short.
        EXPECT_TRUE(co_await stream.write(ByteArray<2>{1, 0}));
        stream.finish();
    }());
    EXPECT_EQ(text_of(drive(loop, link.next_push())), "early eof");
    // The failed push is given once. The connection still stands, so later calls get the standing
    // text instead of a closing reason.
    EXPECT_EQ(text_of(drive(loop, link.next_push())), "чтение событий сервера завершено; требуется переподключение");
}

TEST_F(ControlLinkTest, WithoutAConnectionRequestsFailAtOnce) {
    ControlLink none;
    EXPECT_EQ(text_of(drive(loop, none.heartbeat(true, 0))), "нет связи с сервером");
    // Without a connection next_push never ends, so the time limit has to end it.
    EXPECT_FALSE(drive(loop, within(10ms, none.next_push())));
    // The task holds the old state, so it may be run after the link was replaced; it then ends
    // with an error.
    auto waiting = link.next_push();
    link = ControlLink();
    EXPECT_FALSE(drive(loop, std::move(waiting)));
}

TEST_F(ControlLinkTest, RefusesAKeyThatIsNone) {
    auto key = server_key();
    EXPECT_TRUE(drive(loop, ControlLink::open({}, server.address(), "localhost", certificate, key)));
    int refused = 0;
    for (int i = 0; i < 16; ++i) {
        // Sets the lowest byte and leaves the others zero, so the keys are y = 0 to 15.
        key = {std::uint8_t(i)};
        const auto link = drive(loop, ControlLink::open({}, server.address(), "localhost", certificate, key));
        if (!link) refused += link.error().text == "ключ сервера";
    }
    EXPECT_GT(refused, 3);  // about half of all numbers are no points
    EXPECT_LT(refused, 13);
}

TEST(ControlAddress, HasAPortOrGetsOne) {
    Loop loop;
    // "+80" reads as 80. 65536 is beyond 16 bits and the empty port is no number, so both texts
    // are looked up whole. "::1" is split at its last colon and leaves ":" as the host.
    const struct {
        std::string text, address;
    } cases[] = {
        {" 127.0.0.1 ", "127.0.0.1:47220"},
        {"127.0.0.1:8443", "127.0.0.1:8443"},
        {"localhost", "127.0.0.1:47220"},
        {"localhost:+80", "127.0.0.1:80"},
        {"localhost:65536", ""},
        {"localhost:", ""},
        {"nowhere.invalid", ""},
        {"::1", ""},
    };
    for (const auto& [text, address] : cases) {
        const auto found = drive(loop, resolve_control(text));
        if (address.empty())
            EXPECT_EQ(text_of(found), "сервер " + text + " не найден");
        else
            EXPECT_EQ(found->address().to_string() + ":" + std::to_string(found->port()), address);
    }
}

TEST_F(ControlLinkTest, TimesANode) {
    EXPECT_LT(*drive(loop, ping_node(server.address(), "localhost", certificate)), 1000u);
    // The certificate does not fit this name, so both attempts fail and no time is given.
    EXPECT_FALSE(drive(loop, ping_node(server.address(), "elsewhere", certificate)));
}

}  // namespace
