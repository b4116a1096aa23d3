/*
 * Drives a small staged window through a real socket and checks both the JSON answers and what the
 * drawn controls did. Client and server share one thread, so the tests wait with qWaitFor, which
 * keeps events and frames running; a blocking wait for an answer would stop the side that has to
 * give it.
 */
#include "ui/bridge.h"

#include <gmock/gmock.h>
#include <sys/fsuid.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QTcpSocket>

#include "support/ports.h"
#include "support/scratch.h"
#include "support/stage.h"

using namespace qz::ui;
using qz::test::Stage;

namespace {

class Bridge : public testing::Test {
protected:
    Bridge() : stage_([this](Ui& ui) { draw(ui); }) {
        open_bridge(stage_.window, [] { return std::string("\"app\":\"client\""); });
        connect(client_);
    }
    void connect(QTcpSocket& socket) const { socket.connectToHost(QHostAddress::LocalHost, port_); }

    void draw(Ui& ui) {
        allowed_ += button(ui, {.text = "Разрешить…", .enabled = linked_, .name = allow_name_});
        text_field(ui, chat_, {.name = "chat"});
        text_field(ui, password_, {.name = "password", .secret = true});
    }
    // Sends one or more commands and returns one answer, so `line` must hold a single "state", as
    // its last command; without it the wait times out.
    std::string ask(const char* line) {
        client_.write(line);
        client_.write("\r\n");
        EXPECT_TRUE(QTest::qWaitFor([&] { return client_.canReadLine(); }));
        return client_.readLine().toStdString();
    }

    // The order of members matters: the port must be known before the variable names it, and what
    // draw uses must exist before stage_ and outlive it.
    const quint16 port_ = qz::test::free_port();
    qz::test::ScratchVariable variable_{"QZ_UI_BRIDGE", std::to_string(port_)};
    int allowed_ = 0;
    bool linked_ = true;
    std::string allow_name_, chat_, password_ = "secret";
    Stage stage_;
    QTcpSocket client_;
};

TEST_F(Bridge, AnswersWhoHasSentHisLast) {
    ASSERT_TRUE(client_.waitForConnected());
    client_.write("state\n");
    // write only fills Qt's buffer; the bytes must be out before the sending half closes.
    client_.flush();
    shutdown(int(client_.socketDescriptor()), SHUT_WR);
    EXPECT_TRUE(QTest::qWaitFor([&] { return client_.canReadLine(); }));
}

TEST_F(Bridge, TellsWhatIsShownAndPressesByName) {
    EXPECT_EQ(ask("state"),
              "{\"app\":\"client\",\"buttons\":[\"Разрешить…\"],\"fields\":[\"chat=\",\"password\"],\"last\":\"\"}\n");
    EXPECT_THAT(ask("press Разрешить\nstate"), testing::HasSubstr("\"last\":\"press Разрешить: ok\""));
    EXPECT_EQ(allowed_, 1);

    linked_ = false;
    allow_name_ = "allow";
    EXPECT_THAT(ask("press allow\nstate"),
                testing::AllOf(testing::HasSubstr("[\"allow!off\"]"), testing::HasSubstr("\"press allow: disabled\"")));
    linked_ = true;
    ask("press nothing\nstate");
    // "state" doesn't wait for the search to end, so the first answer may come too early; asking
    // goes on until the frames have run out.
    EXPECT_TRUE(QTest::qWaitFor([&] { return ask("state").contains("\"last\":\"press nothing: not found\""); }));
    EXPECT_EQ(allowed_, 1);
    // The second press waits for the first, so both count: 1 + 2.
    ask("press allow\npress allow\nstate");
    EXPECT_EQ(allowed_, 3);
}

TEST_F(Bridge, TypesAndPointsLikeAPerson) {
    EXPECT_THAT(ask("focus chat\nstate"), testing::HasSubstr("\"last\":\"focus chat: ok\""));
    ask("text Здравствуйте!\nstate");
    EXPECT_EQ(chat_, "Здравствуйте!");
    EXPECT_THAT(ask("text  Это \"длинная\" строка\nstate"),
                testing::HasSubstr("[\"chat=Здравствуйте! Это \\\"длинн…(34)\""));
    ask("ctrl A\nkey Delete\nstate");
    EXPECT_EQ(chat_, "");
    ask("click 40 20\nstate");
    // The answer can overtake the click's effect, since pointer steps don't hold "state" back.
    EXPECT_TRUE(QTest::qWaitFor([&] { return allowed_ == 1; }));
    ask("drop /tmp/отчёт.txt\nstate");
}

TEST_F(Bridge, ServesNobodyElse) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can pass for somebody else";
    QTcpSocket stranger;
    // Set only around the connect, so that the new socket belongs to another user while the rest
    // of the test runs as root again.
    setfsuid(65534);
    connect(stranger);
    setfsuid(0);
    EXPECT_TRUE(QTest::qWaitFor([&] { return stranger.state() == QAbstractSocket::UnconnectedState; }));

    // More than the 65,536 bytes allowed, with no line end.
    client_.write(QByteArray(70'000, 'x'));
    EXPECT_TRUE(QTest::qWaitFor([&] { return client_.state() == QAbstractSocket::UnconnectedState; }));
}

}  // namespace
