// Which of several control nodes a PC signs in at.
#include "host/seats/node_search.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <boost/asio/detached.hpp>

#include "proto/pc_number.h"
#include "servers/control_node.h"
#include "support/run.h"
#include "support/scratch.h"
#include "support/sign.h"
#include "support/trust.h"

using namespace testing;
using namespace qz;

namespace {

struct NodeSearchTest : Test {
    test::ScratchDir folder;
    Loop loop;
    Pool pool;
    servers::Exchange exchange{loop};
    servers::ControlNode first{loop, exchange}, second{loop, exchange};
    test::Signer key{{1}};
    host::HostCfg cfg{.control = fmt::format("127.0.0.1:{}", first.address().port()),
                      .server_name = "localhost",
                      .server_cert = folder / "control.cert.der",
                      .server_sign = test::trust_path("server.ed25519.pub"),
                      .state_dir = folder.path()};
    host::NodeSearch search{pool, cfg, device()};

    NodeSearchTest() { std::filesystem::copy(test::trust_path("control.cert.der"), cfg.server_cert); }

    link::DeviceSigner device() const {
        return {key.public_key(), [this](ByteView message) -> Result<Bytes> {
                    const auto signature = key.sign(message);
                    return Bytes(signature.begin(), signature.end());
                }};
    }
    // As the host does with the link that it takes.
    void sign_in(const host::ServerConn& conn) {
        ASSERT_TRUE(test::drive(loop, conn.link.hello(*proto::digits9(conn.number))));
        ASSERT_TRUE(test::drive(loop, search.refresh(conn.link)));
    }
    Result<host::ServerConn> attempt(Task<Result<host::ServerConn>> task) {
        std::optional<Result<host::ServerConn>> result;
        const auto keep = [&](Task<Result<host::ServerConn>> task) -> Task<> { result = co_await std::move(task); };
        asio::co_spawn(loop, keep(std::move(task)), asio::detached);
        test::live_until(loop, [&] { return result.has_value(); }, 20s, 50ms);
        return std::move(result).value();
    }
    void learn_nodes() {
        sign_in(*attempt(search.connect_server()));
        ASSERT_THAT(search.book.nodes, SizeIs(2));
    }
};

TEST_F(NodeSearchTest, AnotherNodeStepsInForTheConfiguredOne) {
    first.stop();
    EXPECT_THAT(attempt(search.connect_server()).error().text, HasSubstr("сервер не ответил"))
        << "no other is known yet";
    first.start();
    learn_nodes();
    first.stop();
    const auto conn = attempt(search.connect_server());
    ASSERT_TRUE(conn) << conn.error().text;
    EXPECT_EQ(conn->node, "узел 2");
    EXPECT_THAT(conn->number, MatchesRegex("[0-9]{3} [0-9]{3} [0-9]{3}"));
    advance_clock(72h);
    EXPECT_FALSE(attempt(search.connect_server())) << "what is known of the others is too old";
}

// Both attempts are about to sign in at once, as after a restart of a busy server.
TEST_F(NodeSearchTest, TheLinkThatIsKeptIsTheOneThatTheServerKnows) {
    learn_nodes();
    first.answers_later = second.answers_later = 2500ms;
    const auto conn = attempt(search.connect_server());
    ASSERT_TRUE(conn) << conn.error().text;
    test::live(loop, 3s);
    EXPECT_FALSE(exchange.devices.with_key(key.public_key()).pushes) << "calls would go to a link that was given up";
    first.answers_later = second.answers_later = {};
    sign_in(*conn);
    EXPECT_TRUE(exchange.devices.with_key(key.public_key()).pushes) << "it can be called";
}

TEST_F(NodeSearchTest, ACertificateThatWasPutBackCounts) {
    std::filesystem::remove(cfg.server_cert);
    EXPECT_THAT(attempt(search.connect_server()).error().text, StartsWith("нет сертификата сервера"));
    std::filesystem::copy(test::trust_path("control.cert.der"), cfg.server_cert);
    EXPECT_TRUE(attempt(search.connect_server()));
}

TEST_F(NodeSearchTest, ANodeThatAnswersIsNotLeftUnlessAsked) {
    learn_nodes();
    search.book.move_to("узел 1");
    EXPECT_EQ(attempt(search.connect_node({})).error().text, "текущий узел отвечает");
    EXPECT_EQ(attempt(search.connect_node("узел 2"))->node, "узел 2");
    EXPECT_EQ(attempt(search.connect_node("узел 3")).error().text, "узел узел 3 не из каталога");
    first.stop();
    EXPECT_EQ(attempt(search.connect_node({}))->node, "узел 2");

    // One that was left lately is only gone back to when no other answers.
    search.book.move_to("узел 2");
    first.start();
    second.stop();
    EXPECT_EQ(attempt(search.connect_node({}))->node, "узел 1");
}

// One that hangs still shakes hands, as all do that answer a ping.
TEST_F(NodeSearchTest, NodesThatLetNobodyInTakeTurns) {
    learn_nodes();
    search.book.leave("узел 1");
    second.set_silent(true);
    EXPECT_FALSE(attempt(search.connect_node("узел 2")));
    EXPECT_EQ(test::drive(loop, search.nearest()), "узел 1");
    search.book.leave("узел 1");
    EXPECT_EQ(test::drive(loop, search.nearest()), "узел 2");
}

}  // namespace
