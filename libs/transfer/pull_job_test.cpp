#include "transfer/pull_job.h"

#include <gmock/gmock.h>

#include <fstream>

#include "transfer/checked/receive.h"
#include "transfer/older/receive.h"
#include "transfer/remote_disk.h"
#include "transfer/test_peers.h"

namespace qz::transfer {
namespace {

using namespace test_peers;

struct Pull : test::PersonHere, testing::Test {
    test::ScratchDir scratch;
    Instant now = Clock::now();
    Seen owner_sees, specialist_sees;
    bool older_peer = false;
    std::string refusal;
    std::move_only_function<void()> meanwhile = [] {};  // at each step
    Road<File2Msg> answers;

    Intake intake{at_once, specialist_sees.report(),
                  [] { return Terms{.files = true, .checked = true, .size = 1 << 30}; }, scratch / "incoming"};
    CheckedReceiver checked{intake, [&](const File2Msg& message) { answers.send(message); }, [] { return true; }};
    OlderFileReceiver older{intake, [](const proto::FileMsg&) {}, [](const proto::DiskMsg&) {}, {}};

    // How long it took.
    Clock::duration pull(const std::string& path) {
        const auto room = [] { return 100; };
        const auto to_verified = [&](const File2Msg& message) {
            if (!older_peer) checked.on_message(message, now);
            return true;
        };
        const auto to_plain = [&](ByteView payload) {
            std::visit(
                [&](const auto& message) {
                    if constexpr (requires { older.on(message, now); }) older.on(message, now);
                    if constexpr (requires { older.on(message); }) older.on(message);
                },
                *proto::unpack<proto::FileMsg>(payload));
            return true;
        };
        PullJob job(at_once, {{to_verified, room}, {to_plain, room}, [&](std::string text) { refusal = text; }},
                    owner_sees.report(), path, 1, now);
        const auto start = now;
        for (; job.step(now); now += 3ms) {
            meanwhile();
            checked.step(now);
            older.step();
            answers.deliver([&](const File2Msg& message) { job.on_reply(message); });
        }
        return now - start;
    }
};

TEST_F(Pull, IsCheckedUnlessThePeerIsOlder) {
    const std::string content(100'000, 'x');
    test::write_text(scratch / "a.txt", content);
    EXPECT_LT(pull(to_peer_path(scratch / "a.txt")), 1s);
    EXPECT_EQ(test::read_text(scratch / "incoming/a.txt"), content);
    older_peer = true;
    EXPECT_GT(pull(to_peer_path(scratch / "a.txt")), 2s);
    EXPECT_EQ(test::read_text(scratch / "incoming/a-2.txt"), content);
    EXPECT_THAT(owner_sees.log, testing::ElementsAre("a.txt 100000 ok", "a.txt 100000 ok"));
    EXPECT_THAT(specialist_sees.log, testing::ElementsAre("a.txt 100000 ok", "a-2.txt 100000 ok"));
}

TEST_F(Pull, SendsWhatALogHadWhenItWasOpened) {
    const std::string begun(100'000, 'x');
    for (const auto* name : {"a.log", "b.log"}) {
        test::write_text(scratch / name, begun);
        meanwhile = [&, file = std::ofstream(scratch / name, std::ios::app)]() mutable {
            file << "more" << std::flush;
        };
        pull(to_peer_path(scratch / name));
        EXPECT_EQ(test::read_text(scratch / "incoming" / name), begun);
        EXPECT_EQ(refusal, "");
        older_peer = true;
    }
}

TEST_F(Pull, TellsThePeerWhenAFileChangesUnderWay) {
    test::write_text(scratch / "a.db", std::string(300'000, 'x'));
    meanwhile = [&] { std::fstream(scratch / "a.db").seekp(290'000).write("y", 1); };
    pull(to_peer_path(scratch / "a.db"));
    EXPECT_EQ(refusal, "a.db: файл менялся, пока передавался");
    meanwhile = [&] { std::filesystem::resize_file(scratch / "a.db", 10); };
    pull(to_peer_path(scratch / "a.db"));
    EXPECT_EQ(refusal, "a.db: размер исходника изменился");
}

TEST_F(Pull, TellsThePeerWhyThereIsNoFile) {
    test::write_text(scratch / "empty", "");
    const std::pair<std::string, std::string> cases[] = {
        {"a.txt", "путь не принят"},
        {"C:\\a\\..\\b", "путь не принят"},
        {"", "это не файл"},
        {to_peer_path(scratch.path()), "это не файл"},
        {to_peer_path(scratch / "empty"), "файл пустой или больше 2 ГБ"}};
    for (const auto& [path, text] : cases) {
        pull(path);
        EXPECT_EQ(refusal, text) << path;
    }
}

}  // namespace
}  // namespace qz::transfer
