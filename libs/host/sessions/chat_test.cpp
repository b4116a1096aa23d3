#include "host/sessions/chat.h"

#include "host/seats/chat_history.h"
#include "proto/chat.h"
#include "support/session.h"

namespace qz::host {
namespace {

using proto::Channel;
using testing::ElementsAre;
using testing::IsEmpty;

struct ChatTest : test::TwoPcs<> {
    test::LanSession joined = test::connect(specialist, pc);
    Seat &viewer = joined.viewer, &host = joined.host;

    // The lines that a program was shown since the last call, own ones with a mark.
    static std::vector<std::string> lines(Program& program) {
        std::vector<std::string> lines;
        for (const auto& event : test::sent_to(program))
            if (const auto* chat = std::get_if<event::Chat>(&event))
                lines.push_back((chat->own ? "> " : "") + chat->text);
        return lines;
    }
};

TEST_F(ChatTest, EachLineIsShownOnceAndAcknowledged) {
    chat_send(specialist.host, viewer, "  привет ");
    EXPECT_TRUE(until([&] { return viewer.chat.outgoing.empty(); }));
    chat_send(pc.host, host, "здравствуйте");
    EXPECT_TRUE(until([&] { return host.chat.outgoing.empty(); }));
    EXPECT_THAT(lines(*specialist.admin), ElementsAre("> привет", "здравствуйте"));
    EXPECT_THAT(lines(*pc.client), ElementsAre("привет", "> здравствуйте"));
    EXPECT_THAT(lines(*pc.admin), IsEmpty());

    // Where a specialist's program watches the sessions of its PC, the person uses that one.
    pc.admin->watch_sessions = true;
    chat_send(specialist.host, viewer, "привет");
    EXPECT_TRUE(until([&] { return viewer.chat.outgoing.empty(); }));
    EXPECT_THAT(lines(*pc.client), IsEmpty());
    EXPECT_THAT(lines(*pc.admin), ElementsAre("привет"));
    chat_send(pc.host, host, "здравствуйте");  // the window keeps a line to be sent again until it is shown
    EXPECT_THAT(lines(*pc.client), ElementsAre("> здравствуйте"));
    EXPECT_THAT(lines(*pc.admin), ElementsAre("> здравствуйте"));

    pc.admin->user = geteuid() + 1;  // who is logged on elsewhere
    pc.admin->at_screen = false;
    chat_send(specialist.host, viewer, "и ещё");
    EXPECT_TRUE(until([&] { return viewer.chat.outgoing.empty(); }));
    EXPECT_THAT(lines(*pc.client), ElementsAre("и ещё"));
    EXPECT_THAT(lines(*pc.admin), IsEmpty());
}

TEST_F(ChatTest, NumberedLinesMayComeInAnyOrder) {
    const auto come = [&](std::uint32_t number) {
        chat_receive(pc.host, host, proto::chat2_packet(number, 0, std::to_string(number)));
        return host.chat.received_base;
    };
    EXPECT_EQ(come(3), 0);
    EXPECT_EQ(come(2), 0);
    EXPECT_EQ(come(3), 0);
    EXPECT_EQ(come(1), 3);
    EXPECT_EQ(come(67), 3);
    EXPECT_THAT(lines(*pc.client), ElementsAre("3", "2", "1", "67"));
    EXPECT_FALSE(host.chat.stopped);
    come(68);
    EXPECT_TRUE(host.chat.stopped);
}

TEST_F(ChatTest, ALineIsRepeatedUntilTheChatGivesUp) {
    pc.host.seats.incoming[0].reset();
    chat_send(specialist.host, viewer, "кто-нибудь?");
    forget();
    for (int i = 0; i < 120; ++i) {  // the other PC sleeps
        pass(1s);
        chat_retry(specialist.host, viewer);
    }
    const int sends = viewer.chat.outgoing.at(0).sends;
    EXPECT_LT(sends, 15);
    for (int i = 0; i < 63 && !viewer.chat.stopped; ++i) {
        EXPECT_EQ(viewer.chat.outgoing.at(0).sends, sends + i);
        pass(1s);
        viewer.last_heard = Clock::now();
        chat_retry(specialist.host, viewer);
    }
    EXPECT_TRUE(until_told(*specialist.admin, "Доставка сообщений [1] не подтверждена"));
    chat_send(specialist.host, viewer, "ещё");
    EXPECT_TRUE(until_told(*specialist.admin, "Строка не принята: переписка остановлена или очередь заполнена"));
    chat_receive(specialist.host, viewer, proto::chat2_packet(1, 0, "уже здесь"));
    EXPECT_THAT(lines(*specialist.admin), ElementsAre("уже здесь"));
}

TEST_F(ChatTest, TheEndOfTheSessionTellsWhatMayBeLostAndKeepsTheRest) {
    pc.host.seats.incoming[0].reset();
    chat_send(specialist.host, viewer, "раз");
    chat_send(specialist.host, viewer, "два");
    specialist.host.seats.outgoing.drop(viewer.session);
    EXPECT_TRUE(until_told(*specialist.admin, "Доставка сообщений [1, 2] неизвестна"));
    const auto saved = [&] {
        for (const auto& file : std::filesystem::directory_iterator(specialist.folder / "sessions"))
            if (file.path().string().ends_with("-chat.txt")) return test::read_text(file);
        return std::string();
    };
    EXPECT_TRUE(until([&] { return saved() == "Вы: раз\nВы: два"; }));
}

TEST(ChatHistory, LeavesOutWhatWouldHarm) {
    test::ScratchDir folder;
    save_chat(folder.path(), "123-456-789", {{true, "Мой ПАРОЛЬ: 1"}, {false, "=1+1"}, {false, "а\u202eб\tв"}});
    const auto file = std::filesystem::directory_iterator(folder.path())->path();
    EXPECT_TRUE(file.filename().string().starts_with("123456789-20"));
    EXPECT_EQ(test::read_text(file),
              "Вы: [Строка со служебным секретным полем скрыта]\nСобеседник: '=1+1\nСобеседник: аб в");
}

TEST(ChatHistory, IsForWhomItWasSaidTo) {
    if (geteuid() != 0) GTEST_SKIP() << "needs other users";
    const struct {
        std::optional<std::uint32_t> first, last;
        std::uint32_t owner;
        unsigned mode;
    } cases[] = {{{}, {}, 0, 0644}, {1, 1, 1, 0600}, {1, 2, 0, 0600}, {1, {}, 0, 0600}};
    for (const auto& [first, last, owner, mode] : cases) {
        test::ScratchDir folder;
        save_chat(folder.path(), "123456789", {{true, "раз", first}, {false, "два", last}});
        struct stat found{};
        stat(std::filesystem::directory_iterator(folder.path())->path().c_str(), &found);
        EXPECT_EQ(std::pair(found.st_uid, found.st_mode & 0777), std::pair(owner, mode));
    }
}

}  // namespace
}  // namespace qz::host
