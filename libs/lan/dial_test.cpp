// Two PCs on loopback: one dials, the other one has a listener and a door.
#include "lan/dial.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "diag/tasks.h"
#include "lan/door.h"
#include "lan/exchange.h"
#include "lan/listener.h"
#include "lan/sockets.h"
#include "support/ports.h"
#include "support/run.h"
#include "support/scratch.h"

using namespace qz;
using namespace qz::lan;

namespace {

struct Dialling : testing::Test {
    test::ScratchDir folder;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", folder.path()};
    Loop loop;
    Pool pool{1};
    const DeviceKey host_key{Key32({1})}, viewer_key{Key32({2})};

    // The other PC.
    ListenerRules rules{.allowed = {}, .number = {}, .visible = true, .direct = true};
    LanEvents requests{loop};
    LanListener listener = *LanListener::start(loop, 0, "Office", rules, requests, pool, {});
    LanDoor door{loop, host_key, folder.path()};
    LanDoor::House house{.has_password = true, .has_place = true};
    std::optional<LanSession> guest;
    std::vector<CodeCheck> codes;

    // This PC.
    const Endpoint target{asio::ip::address_v4::loopback(), listener.address().port()};
    LanEvents events{loop};
    std::optional<LanDial> dial;

    Dialling() { spawn(loop, "other PC", serve()); }

    template <class Message>
    void answer(const From<Message>& asked, const Result<Bytes>& reply) {
        if (reply)
            listener.send(asked.from, *reply, asked.own);
        else if (reply.error().code != LanDoor::ignored)
            listener.send(asked.from, encode(Refuse{asked.message.session_id, reply.error().text}), asked.own);
    }
    template <class Message>
    void let_in(const From<Message>& asked, Result<LanSession> session) {
        if (!session) return answer(asked, fail(session.error()));
        guest = std::move(*session);
        answer(asked, guest->seat.answer);
    }
    Task<> serve() {
        while (auto event = co_await requests.next()) {
            if (auto* commit = std::get_if<From<CommitRequest>>(&*event))
                answer(*commit, door.on_commit(*commit, house));
            if (auto* reveal = std::get_if<From<Reveal>>(&*event)) let_in(*reveal, door.on_reveal(*reveal, house));
            if (auto* one_step = std::get_if<From<OneStepRequest>>(&*event))
                let_in(*one_step, door.on_one_step(*one_step, house));
            if (auto* code = std::get_if<From<CheckCode>>(&*event); code && guest)
                codes.push_back(check_code(guest->seat, *code));
        }
    }

    LanEvent call(const Endpoint& to) {
        dial = *LanDial::start(loop, viewer_key, "Notebook", to, events);
        return *test::drive(loop, events.next());
    }
    std::string refusal() {
        const auto event = call(target);
        const auto* failed = std::get_if<DialFailed>(&event);
        return failed ? failed->reason : "";
    }
};

TEST_F(Dialling, OpensASessionWithOneCodeOnBothSides) {
    auto event = call(target);
    ASSERT_TRUE(std::holds_alternative<DialAnswered>(event));
    auto session = dial->finish(std::move(std::get<DialAnswered>(event)));
    ASSERT_TRUE(session && guest);
    EXPECT_EQ(session->seat.code, guest->seat.code);
    EXPECT_EQ(guest->label, "Notebook");
    EXPECT_EQ(guest->seat.peer_key, viewer_key.public_key());
    EXPECT_EQ(session->seat.peer_key, host_key.public_key());
    ASSERT_TRUE(test::run_until(loop, [&] { return !codes.empty(); }));
    EXPECT_EQ(codes.front(), CodeCheck::confirmed);

    // The session runs on a port of its own.
    EXPECT_TRUE(session->path.send_channel(proto::Channel::chat, as_bytes("hello")));
    link::PathPacket packet;
    ASSERT_TRUE(test::drive(loop, guest->path.receive(packet)));
    Bytes plain;
    const auto opened = guest->path.take_channel(packet, plain);
    ASSERT_TRUE(opened);
    EXPECT_EQ(as_text(opened->payload), "hello");
}

// A PC with two cards in one network: the system would answer from the first.
TEST_F(Dialling, IsAnsweredFromTheAddressThatItAsked) {
    const auto second = asio::ip::make_address("127.0.0.5");
    auto event = call({second, target.port()});
    ASSERT_TRUE(std::holds_alternative<DialAnswered>(event));
    auto session = dial->finish(std::move(std::get<DialAnswered>(event)));
    ASSERT_TRUE(session && guest);
    EXPECT_TRUE(guest->path.send_channel(proto::Channel::chat, as_bytes("hello")));
    link::PathPacket packet;
    ASSERT_TRUE(test::drive(loop, session->path.receive(packet)));
    EXPECT_EQ(packet.from.address(), second);
}

TEST_F(Dialling, HearsWhyItWasRefused) {
    house.has_place = false;
    EXPECT_EQ(refusal(), "на ПК уже три сеанса");
    auto guard = door.book.peer(viewer_key.public_key());
    for (int i = 0; i < 5; ++i) note_attempt(*guard, false, true);
    EXPECT_EQ(refusal(), "Вход ограничен из-за неверных или слишком частых попыток пароля");
    house.has_password = false;
    EXPECT_EQ(refusal(), "на том ПК не задан пароль доступа");
    test::write_text(folder / "allowed.txt", "123456789");
    EXPECT_EQ(refusal(), "устройство не в списке разрешённых");
    EXPECT_FALSE(guest);
}

TEST_F(Dialling, GivesUpWhenNobodyAnswers) {
    rules.direct = false;
    dial = *LanDial::start(loop, viewer_key, "Notebook", target, events);
    loop.poll();
    advance_clock(5s);
    wake_timers(loop);
    const auto event = *test::drive(loop, events.next());
    EXPECT_THAT(std::get<DialFailed>(event).reason,
                testing::StartsWith("нет ответа службы Q-Zandrel от 127.0.0.1 по UDP"));

    const auto closed = test::free_port();
    const auto refused = call({asio::ip::address_v4::loopback(), closed});
    EXPECT_THAT(std::get<DialFailed>(refused).reason, testing::StartsWith("ошибка UDP при подключении"));
}

// Whoever answers in the other PC's place must not choose his share after he has seen ours.
TEST_F(Dialling, HoldsTheOtherPcToItsFirstCommitment) {
    auto impostor = *any_port(loop.get_executor());
    const Endpoint at(asio::ip::address_v4::loopback(), impostor.local_endpoint().port());
    dial = *LanDial::start(loop, viewer_key, "Notebook", at, events);
    const auto next = [&] { return *test::drive(loop, receive_until(impostor, Clock::now() + 5s)); };
    const auto asked = next();
    const auto id = dial->session_id();
    const auto first = *LanHalf::make(host_key, id), second = *LanHalf::make(host_key, id);
    const auto send = [&](const LanMsg& message) { impostor.send_to(asio::buffer(encode(message)), asked.from); };
    send(CommitAnswer{id, first.device_key, first.commitment()});
    EXPECT_TRUE(std::holds_alternative<Reveal>(*decode(next().data)));
    send(CommitAnswer{id, second.device_key, second.commitment()});
    send(RevealAnswer{id, second.signed_share(), 1, true});
    const auto event = *test::drive(loop, events.next());
    EXPECT_EQ(std::get<DialFailed>(event).reason, "раскрытая половинка не сошлась с обязательством");
}

TEST_F(Dialling, TheDoorTakesEachPeerOnceAndByItsCommitment) {
    const Endpoint from(asio::ip::make_address("10.0.0.5"), 4000), other(asio::ip::make_address("10.0.0.6"), 4000);
    const auto half = *LanHalf::make(viewer_key, "lan-0001"), late = *LanHalf::make(viewer_key, "lan-0001");
    const CommitRequest commit{"lan-0001", half.device_key, half.commitment(), " "};
    const auto first = door.on_commit({from, commit}, house);
    ASSERT_TRUE(first);
    EXPECT_EQ(door.on_commit({from, commit}, house), first) << "the same answer again";
    EXPECT_EQ(door.on_commit({other, commit}, house).error().code, LanDoor::ignored);
    EXPECT_EQ(door.on_reveal({other, {"lan-0001", half.signed_share()}}, house).error().code, LanDoor::ignored);

    auto next = commit;
    next.session_id = "lan-0002";
    const auto second = door.on_commit({from, next}, house);
    EXPECT_TRUE(second);
    for (int i = 0; i < 9; ++i) {
        next.session_id = "lan-1" + std::to_string(i);
        EXPECT_TRUE(door.on_commit({other, next}, house));
    }
    for (std::uint8_t i = 0; i < 9; ++i)
        EXPECT_TRUE(door.on_commit({from, {"lan-2" + std::to_string(i), {i}, {}, ""}}, house)) << "a forged address";
    EXPECT_EQ(door.on_commit({from, commit}, house), first) << "what others begin takes no place of his";

    EXPECT_EQ(door.on_reveal({from, {"lan-0001", late.signed_share()}}, house).error().text,
              "половинка не сошлась с обязательством");
    EXPECT_EQ(door.on_reveal({from, {"lan-0001", half.signed_share()}}, house).error().code, LanDoor::ignored);
    ASSERT_TRUE(door.on_commit({from, commit}, house));
    auto session = door.on_reveal({from, {"lan-0001", half.signed_share()}}, house);
    ASSERT_TRUE(session);
    EXPECT_EQ(session->label, "10.0.0.5");

    EXPECT_EQ(door.on_commit({from, commit}, house).error().code, LanDoor::ignored) << "a recorded exchange";

    auto& seat = session->seat;
    EXPECT_TRUE(is_repeat(seat, from));
    EXPECT_FALSE(is_repeat(seat, other));
    EXPECT_EQ(check_code(seat, {other, {"lan-0001", seat.code}}), CodeCheck::ignored);
    EXPECT_EQ(check_code(seat, {from, {"lan-0001", seat.code + 1}}), CodeCheck::wrong);
}

TEST_F(Dialling, ExchangesThatNobodyEndsKeepNobodyOut) {
    const auto half = *LanHalf::make(viewer_key, "lan-0001");
    const auto commit = [&](std::uint32_t address, int session) {
        return door.on_commit({{asio::ip::address_v4(0x0a000000 + address), 4000},
                               {fmt::format("lan-{}", session), half.device_key, half.commitment(), ""}},
                              house);
    };
    for (int i = 0; i < 200; ++i) EXPECT_TRUE(commit(i / 4, i)) << i;
    EXPECT_TRUE(std::holds_alternative<DialAnswered>(call(target)));
}

TEST_F(Dialling, OlderPcsOpenASessionInOneStep) {
    const auto half = *LanHalf::make(viewer_key, "lan-0001");
    auto socket = *any_port(loop.get_executor());
    OneStepRequest request{"lan-0001", half.device_key, half.signed_share(), "Old"};
    socket.send_to(asio::buffer(encode(request)), target);
    const auto reply = decode(test::drive(loop, receive_until(socket, Clock::now() + 5s))->data);
    const auto& answer = std::get<OneStepAnswer>(*reply);
    const auto key = finish(half, true, answer.device_key, answer.share);
    ASSERT_TRUE(key && guest);
    EXPECT_EQ(lan_code_digits(*key), guest->seat.code);
    request.share.signature[0] ^= 1;
    EXPECT_EQ(door.on_one_step({target, request}, house).error().code, LanDoor::ignored);
}

}  // namespace
