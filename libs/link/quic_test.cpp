/*
 * Exercises the QUIC layer through its public interface, with a real client and server on the
 * loopback address sharing one event loop. The fixture sets up a connection before each test, and
 * the test bodies are coroutines run to their end by drive. Some tests put a RoughRoad between the
 * two sides to lose, double or delay packets, to change a port or to lead to another server. Long
 * timeouts are passed by advancing the clock instead of waiting.
 */
#include "link/quic.h"

#include <gnutls/x509.h>
#include <gtest/gtest.h>

#include "diag/tasks.h"
#include "support/rough_road.h"
#include "support/run.h"
#include "support/serve.h"

using namespace qz;
using namespace qz::quic;
using test::drive;

namespace {

const Bytes control = test::trust_file("control.cert.der");
// Port 0 lets the system choose a free one.
const Address loopback(asio::ip::address_v4::loopback(), 0);

// A client and a server with one connection between them.
struct Quic : testing::Test {
    // Declared first and so destroyed last, after the server and the connections that were made
    // with it.
    Loop loop;
    Server server = test::serve(loop, "control");
    Connection client, served;

    void SetUp() override {
        drive(loop, [this]() -> Task<> {
            client = *co_await connect(server.address(), "localhost", control);
            served = *co_await server.accept();
        }());
    }
    // Lets time pass without waiting. The timers have to be woken too; calling advance_clock alone
    // leaves them behind, which one test below makes use of.
    void pass(Clock::duration time) {
        advance_clock(time);
        wake_timers(loop);
    }
};

// A read of 0 bytes is the end of the stream. A stream that is never finished would keep this
// waiting.
Task<Bytes> read_all(Stream& stream) {
    Bytes all, part(50'000);
    while (const auto size = *co_await stream.read(part)) append(all, ByteView(part).first(size));
    co_return all;
}

// The second term shifts the pattern, so that it does not simply repeat every 256 bytes: byte 0 is
// 0, while byte 256 is 1792 + 1, which is 1 modulo 256. Misplaced blocks therefore show.
Bytes pattern(std::size_t size) {
    Bytes bytes(size);
    for (std::size_t i = 0; i < size; ++i) bytes[i] = std::uint8_t(i * 7 + i / 251);
    return bytes;
}

TEST_F(Quic, StreamsCarryBytesBothWaysUnchanged) {
    // Far more than the 64 KiB a stream may hold unsent, so the bytes cannot all be queued at
    // once.
    const Bytes sent = pattern(5'000'000);
    drive(loop, [&]() -> Task<> {
        // The connection is a parameter because the coroutine keeps its parameters, while captures
        // would vanish with the temporary lambda. The echo answers only after the client's end of
        // stream, so one direction must work on after the other is finished.
        spawn(loop, "echo", [](Connection served) -> Task<> {
            auto stream = *co_await served.accept();
            const Bytes all = co_await read_all(stream);
            EXPECT_TRUE(co_await stream.write(all));
            stream.finish();
        }(served));
        auto stream = *co_await client.open();
        EXPECT_TRUE(co_await stream.write(sent));
        stream.finish();
        EXPECT_EQ(co_await read_all(stream), sent);
    }());
}

// A server's certificate and its key.
std::pair<Bytes, std::string> certificate(std::time_t from, std::time_t until) {
    // Builds a self-signed certificate for localhost, returned as DER with its key as PEM.
    gnutls_x509_privkey_t key;
    gnutls_x509_crt_t made;
    gnutls_x509_privkey_init(&key);
    gnutls_x509_privkey_generate(key, GNUTLS_PK_ECDSA, GNUTLS_CURVE_TO_BITS(GNUTLS_ECC_CURVE_SECP256R1), 0);
    gnutls_x509_crt_init(&made);
    // Extensions such as the alternative name below need version 3.
    gnutls_x509_crt_set_version(made, 3);
    gnutls_x509_crt_set_serial(made, "1", 1);
    gnutls_x509_crt_set_dn(made, "CN=localhost", nullptr);
    gnutls_x509_crt_set_subject_alt_name(made, GNUTLS_SAN_DNSNAME, "localhost", 9, GNUTLS_FSAN_SET);
    gnutls_x509_crt_set_activation_time(made, from);
    gnutls_x509_crt_set_expiration_time(made, until);
    gnutls_x509_crt_set_key(made, key);
    gnutls_x509_crt_sign2(made, made, key, GNUTLS_DIG_SHA256, 0);
    gnutls_datum_t der, pem;
    gnutls_x509_crt_export2(made, GNUTLS_X509_FMT_DER, &der);
    gnutls_x509_privkey_export2(key, GNUTLS_X509_FMT_PEM, &pem);
    // Both exports were allocated by GnuTLS, so they are copied before being freed.
    std::pair result(Bytes(der.data, der.data + der.size), std::string(pem.data, pem.data + pem.size));
    gnutls_free(der.data), gnutls_free(pem.data);
    gnutls_x509_crt_deinit(made), gnutls_x509_privkey_deinit(key);
    return result;
}

TEST_F(Quic, AClockThatIsWrongKeepsNobodyFromHisServer) {
    const auto now = std::time(nullptr), year = std::time_t(365 * 86400);
    // The first certificate becomes valid only in a year, the second expired a year ago.
    for (const auto& [from, until] : {std::pair(now + year, now + 2 * year), {now - 2 * year, now - year}}) {
        const auto [der, key] = certificate(from, until);
        const auto other = *Server::listen(loop, loopback, der, key);
        drive(loop, [&]() -> Task<> {
            EXPECT_TRUE(co_await connect(other.address(), "localhost", der));
            // Ignoring the dates must not mean accepting any certificate: a different expected one
            // still fails.
            EXPECT_FALSE(co_await connect(other.address(), "localhost", control));
        }());
    }
}

TEST_F(Quic, LossDisorderAndANewPortDoNotShow) {
    test::RoughRoad road(loop, {.lost = 0.05, .doubled = 0.05, .late = 0.05});
    road.set_target(1, server.address());
    const Bytes sent = pattern(300'000);
    drive(loop, [&]() -> Task<> {
        client = *co_await connect(road.address(0), "localhost", control);
        served = *co_await server.accept();
        auto stream = *co_await client.open();
        EXPECT_TRUE(co_await stream.write(sent));
        stream.finish();
        auto there = *co_await served.accept();
        Bytes got(100'000);
        // One read takes at most 100,000 of the 300,000 bytes, so the port changes while at least
        // 200,000 are still to be read.
        got.resize(*co_await there.read(got));
        road.change_port(1);
        append(got, co_await read_all(there));
        EXPECT_EQ(got, sent);
        // The server must have followed the client to its new address.
        EXPECT_EQ(served.peer(), road.address(1));
    }());
}

TEST_F(Quic, AReaderThatStopsHoldsBackItsStreamAlone) {
    drive(loop, [&]() -> Task<> {
        auto slow = *co_await client.open(), other = *co_await client.open();
        const Bytes piece = pattern(50'000);
        std::size_t taken = 0;
        while (taken < 3'000'000 && co_await within(500ms, slow.write(piece))) taken += piece.size();
        // Pieces of 50,000 bytes mean that between 25 and 59 were taken before a write stalled for
        // 500 ms. Reaching 60 would mean that the reader held nothing back.
        EXPECT_GT(taken, 1'200'000u);
        EXPECT_LT(taken, 3'000'000u);
        // The stalled stream must not have used up what the whole connection may send.
        EXPECT_TRUE(co_await other.write(as_bytes("x")));
        auto first = *co_await served.accept(), second = *co_await served.accept();
        std::uint8_t byte;
        EXPECT_TRUE(co_await second.read({&byte, 1}));
        EXPECT_EQ(byte, 'x');
        std::size_t got = 0;
        // The slow stream is never finished, so this counts bytes instead of waiting for an end.
        Bytes part(100'000);
        while (got < taken) got += *co_await first.read(part);
    }());
}

TEST_F(Quic, UrgentStreamsOvertakeOthersAndLeaveThemAShare) {
    drive(loop, [&]() -> Task<> {
        auto bulk = *co_await client.open(Kind::one_way), urgent = *co_await client.open(Kind::one_way);
        urgent.set_priority(1);
        // Below the 65,536 unsent bytes allowed per stream, so each stream can have its whole load
        // queued and the two compete.
        const Bytes much = pattern(60'000);
        EXPECT_TRUE(co_await bulk.write(much));
        EXPECT_TRUE(co_await urgent.write(much));
        auto bulk_in = *co_await served.accept(Kind::one_way), urgent_in = *co_await served.accept(Kind::one_way);
        Bytes part(100'000);
        const std::size_t got = *co_await bulk_in.read(part), got_urgent = *co_await urgent_in.read(part);
        // If 40,000 urgent bytes have come, fewer than 10,000 of the others may have.
        EXPECT_LT(got, got_urgent / 4);
        // The other stream has arrived although the urgent one is not complete, so it was not
        // starved.
        EXPECT_LT(got_urgent, much.size());
    }());
}

TEST_F(Quic, StreamsThatNobodyAcceptsAreLimitedAndKeepTheirOrder) {
    drive(loop, [&]() -> Task<> {
        for (std::uint8_t i = 0; i < 100; ++i) {
            auto stream = *co_await served.open(Kind::one_way);
            EXPECT_TRUE(co_await stream.write({&i, 1}));
            // The stream is let go at the end of each round; having been finished, it still
            // delivers its byte.
            stream.finish();
        }
        // All 100 permitted streams are used up, so the next one has to wait.
        EXPECT_FALSE(co_await within(200ms, served.open(Kind::one_way)));
        for (std::uint8_t i = 0; i < 100; ++i) {
            auto stream = *co_await client.accept(Kind::one_way);
            EXPECT_EQ(co_await read_all(stream), Bytes{i});
        }
        // Accepting and letting go of the streams gave the peer new permits.
        EXPECT_TRUE(co_await within(2s, served.open(Kind::one_way)));
    }());
}

TEST_F(Quic, AStreamLetGoIsResetAndItsWaitsEnd) {
    drive(loop, [&]() -> Task<> {
        auto stream = *co_await client.open();
        EXPECT_TRUE(co_await stream.write(as_bytes("half")));
        auto waiting = stream.read({});
        stream = Stream();
        // A read made before the stream was let go must fail, not hang.
        EXPECT_FALSE(co_await std::move(waiting));
        auto there = *co_await served.accept();
        Bytes part(10);
        auto got = co_await there.read(part);
        while (got && *got) got = co_await there.read(part);
        // The loop also stops at a regular end of 0 bytes, so this tells a reset from a finished
        // stream.
        EXPECT_FALSE(got);
        Result<> written;
        // The writer learns of the reset only when word of it arrives, hence up to 100 tries with
        // a pause of 1 ms.
        for (int i = 0; i < 100 && written; ++i) {
            written = co_await there.write(as_bytes("more"));
            co_await pause_for(1ms);
        }
        EXPECT_FALSE(written);
    }());
}

TEST_F(Quic, TheOtherSideLearnsWhyAConnectionEnded) {
    drive(loop, [&]() -> Task<> {
        // The reason comes from the other side and is cleaned for display: the line break becomes
        // a space and the invalid byte U+FFFD.
        served.close("обслуживание\n\xff");
        co_await client.ended();
        EXPECT_EQ(client.end_reason()->text, "соединение закрыто другой стороной: обслуживание \uFFFD");
        EXPECT_FALSE(co_await client.open());

        client = *co_await connect(server.address(), "localhost", control);
        served = *co_await server.accept();
        auto stream = *co_await client.open();
        client = Connection();
        EXPECT_FALSE(co_await within(50ms, served.ended()));  // a stream in use keeps it open
        stream = Stream();
        co_await served.ended();
    }());
}

TEST_F(Quic, ASilentPeerIsGivenUpAfterItsTime) {
    // The socket is bound but never read, so packets to it get neither an answer nor a refusal.
    asio::ip::udp::socket silent(loop, loopback);
    auto attempt = connect(silent.local_endpoint(), "localhost", control);
    bool over = false;
    spawn(loop, "connect", [](auto attempt, bool& over) -> Task<> {
        EXPECT_FALSE(co_await std::move(attempt));
        over = true;
    }(std::move(attempt), over));
    loop.run_for(50ms);
    // The attempt must still be running after 29 s and be over after 31 s.
    pass(29s);
    loop.run_for(50ms);
    EXPECT_FALSE(over);
    EXPECT_FALSE(client.end_reason());  // kept alive meanwhile
    pass(2s);
    loop.run_for(50ms);
    EXPECT_TRUE(over);
}

TEST_F(Quic, AServerThatStartedAnewIsNoticedAtOnce) {
    test::RoughRoad road(loop);
    road.set_target(1, server.address());
    drive(loop, [&]() -> Task<> {
        client = *co_await connect(road.address(0), "localhost", control);
        served = *co_await server.accept();
        auto greeting = *co_await served.open(Kind::one_way);
        EXPECT_TRUE(co_await greeting.write(as_bytes("x")));
        EXPECT_TRUE(co_await client.accept(Kind::one_way));
        const auto started_anew = test::serve(loop, "control");
        road.set_target(1, started_anew.address());
        auto stream = *co_await client.open();
        // reset_unknown answers only packets above 41 bytes, which 100 bytes of data ensure. The
        // new server does not know the id and replies with a reset, so the client need not wait
        // for its timeout.
        EXPECT_TRUE(co_await stream.write(pattern(100)));
        EXPECT_TRUE(co_await within(5s, client.ended()));
    }());
}

TEST_F(Quic, AfterALongSleepADeadConnectionEndsBeforeItSends) {
    drive(loop, [&]() -> Task<> {
        auto stream = *co_await client.open();
        // A minute is more than the time after which a silent peer is given up.
        advance_clock(1min);  // its timers are not the first to wake up
        (void)co_await stream.write(pattern(10));
    }());
    // A stopped loop runs nothing more until it is restarted.
    loop.restart();
    loop.run_for(20ms);
    EXPECT_TRUE(client.end_reason());
}

TEST_F(Quic, OnlyTheGivenCertificateAndNameAreAccepted) {
    drive(loop, [&]() -> Task<> {
        EXPECT_FALSE(co_await connect(server.address(), "localhost", test::trust_file("relay.cert.der")));
        EXPECT_FALSE(co_await connect(server.address(), "elsewhere", control));
        // Three bytes are no certificate at all; this too must end in an ordinary failure.
        EXPECT_FALSE(co_await connect(server.address(), "localhost", Bytes{1, 2, 3}));
    }());
}

}  // namespace
