// Both ends of version 2 of file transfer.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>

#include <thread>

#include "proto/disk.h"
#include "proto/sha256.h"
#include "transfer/checked/receive.h"
#include "transfer/checked/send.h"
#include "transfer/test_peers.h"

namespace qz::transfer {
namespace {

using namespace proto::file2;
using namespace test_peers;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
namespace fs = std::filesystem;

std::string noise(std::size_t size) {
    std::mt19937_64 random(size);
    std::string content(size, 0);
    for (char& c : content) c = char(random());
    return content;
}

struct File2 : testing::Test {
    test::ScratchDir scratch;
    Instant now = Clock::now();

    Seen sender_sees, receiver_sees;
    Road<File2Msg> there, back;
    bool older = false;  // one of the two
    Terms terms{.files = true, .checked = true, .size = max_size};
    Intake intake{at_once, receiver_sees.report(), [&] { return terms; }, scratch / "incoming"};
    CheckedReceiver receiver{intake, [&](const File2Msg& message) { back.send(message); }, [] { return true; }};
    std::optional<CheckedSend> job;

    void start(const Path& path) {
        const CheckedSend::Peer peer{[&](const File2Msg& message) {
                                         const auto packet = proto::disk_file2(message);
                                         EXPECT_TRUE(packet);
                                         return packet && there.send(message);
                                     },
                                     [] { return 1000; }};
        job.emplace(CheckedSend::create(at_once, peer, sender_sees.report(), proto::sent_name(path.native()),
                                        prepare_path(path, {}, scratch / "state"), now)
                        .value());
    }
    void send(const std::string& content) {
        test::write_text(scratch / "file.bin", content);
        start(scratch / "file.bin");
    }
    // 3 ms; false once the sender has ended.
    bool turn() {
        now += 3ms;
        there.deliver([&](const File2Msg& message) { receiver.on_message(message, now); });
        receiver.step(now);
        back.deliver([&](const File2Msg& message) {
            if (!older || !std::holds_alternative<Ahead>(message)) job->on_reply(message, now);
        });
        return job->step(now);
    }
    void run(Clock::duration limit = 1h) {
        for (const auto end = now + limit; now < end;)
            if (!turn()) return;
    }
    std::uint64_t confirmed() const { return sender_sees.progress.empty() ? 0 : sender_sees.progress.back().done; }
};

TEST_F(File2, BringsAFileOverABadRoad) {
    there.lost = back.lost = there.late = back.late = 0.02;
    const auto content = noise(8 << 20);
    send(content);
    while (confirmed() < content.size() / 2) ASSERT_TRUE(turn());
    there.silent = back.silent = true;
    run(5s);
    there.silent = back.silent = false;
    run();

    EXPECT_TRUE(test::read_text(scratch / "incoming/file.bin") == content);
    EXPECT_THAT(test::names_in(scratch / "incoming"), SizeIs(1));
    EXPECT_EQ(sender_sees.last(), "Файл ушёл: file.bin");
    EXPECT_EQ(receiver_sees.last(), "Файл: " + (scratch / "incoming/file.bin").string());
    for (const auto* seen : {&sender_sees, &receiver_sees}) {
        EXPECT_THAT(seen->log, ElementsAre("file.bin 8388608 ok"));
        EXPECT_TRUE(seen->progress.back().finished && seen->progress.back().ok);
    }
}

// A wireless road that is silent for a moment again and again, also just after something was sent again.
TEST_F(File2, BringsFilesThroughShortSilences) {
    std::mt19937 random{1};
    there.length = back.length = 15;
    there.late = back.late = 0.02;
    for (int i = 0; i < 30; ++i) {
        older = i % 2;
        send(noise(1 << 20));
        for (int silence = 0; turn(); --silence) {
            if (random() % 100 == 0) silence = int(random() % 60);
            there.silent = back.silent = silence > 0;
        }
        there.silent = back.silent = false;
        ASSERT_EQ(sender_sees.last(), "Файл ушёл: file.bin") << i;
    }
}

// 20 Mbit/s and 60 ms there and back.
TEST_F(File2, IsAsFastAsBeforeOnceARoadIsBack) {
    there.width = 8;
    there.queue = 130;
    there.length = back.length = 10;
    for (const double lost : {0.0, 0.002}) {
        there.lost = back.lost = lost;
        send(noise(50 << 20));
        const auto arrives_in = [&](Clock::duration time) {
            const auto before = confirmed();
            run(time);
            return double(confirmed() - before);
        };
        run(2s);
        const auto usual = arrives_in(5s);
        there.silent = back.silent = true;
        for (const auto end = now + 8s; now < end; turn()) job->excuse(3ms);
        there.silent = back.silent = false;
        EXPECT_GT(arrives_in(5s), 0.8 * usual) << lost;
        run();
    }
}

// From a network to a relay far away.
TEST_F(File2, IsAsFastAsBeforeOnARoadThatHasBecomeMuchLonger) {
    for (const auto& [width, longer] : {std::pair(5, 10), {100, 20}}) {
        there.width = std::size_t(width);
        there.queue = 60 * there.width;
        there.length = back.length = 0;
        send(noise(there.width * 2'000'000));
        run(1s);
        there.length = back.length = longer;
        run(2s);
        const auto before = confirmed();
        run(2s);
        EXPECT_GT(double(confirmed() - before), 0.8 * width * 800 / 0.003 * 2) << width;
        run();
    }
}

// The source lies on a slow disk; `prepare_limit` is for one that no longer answers.
TEST_F(File2, WaitsForASourceAsLongAsItIsBeingRead) {
    std::atomic<int> rounds = 0;
    std::atomic<bool> answers = true;
    std::jthread disk;
    const Worker worker = [&](std::move_only_function<void()> work) { disk = std::jthread(std::move(work)); };
    const auto read = [&](const Stop& stop) -> Result<CheckedSend::Content> {
        while (!stop.requested() && answers) ++rounds;
        return fail("read");
    };
    job.emplace(CheckedSend::create(worker,
                                    {[&](const File2Msg& message) { return there.send(message); }, [] { return 1; }},
                                    sender_sees.report(), "slow", read, now)
                    .value());
    for (const auto end = now + 3min; now < end; now += 1s) {
        const int before = rounds;
        while (rounds < before + 2) std::this_thread::yield();
        ASSERT_TRUE(turn());
    }
    answers = false;
    disk.join();
    EXPECT_FALSE(turn());
    EXPECT_EQ(sender_sees.last(), "Файл slow: read");
}

TEST_F(File2, BringsTheNextFileWhenTheLastWasGivenUpUnheard) {
    send(noise(8 << 20));
    while (!confirmed()) ASSERT_TRUE(turn());
    there.silent = back.silent = true;
    run();
    there.silent = back.silent = false;
    send("next");
    run();
    EXPECT_EQ(test::read_text(scratch / "incoming/file.bin"), "next");
    EXPECT_THAT(receiver_sees.texts, testing::Contains("Файл file.bin: передача отменена"));
}

TEST_F(File2, BringsAFolder) {
    for (int i = 0; i < 300; ++i)
        test::write_text(scratch / "photos" / std::to_string(i % 9) / std::to_string(i), noise(i));
    start(scratch / "photos");
    run();
    ASSERT_EQ(sender_sees.last(), "Файл ушёл: photos");
    for (int i = 0; i < 300; ++i)
        ASSERT_EQ(test::read_text(scratch / "incoming/photos" / std::to_string(i % 9) / std::to_string(i)), noise(i));
    EXPECT_THAT(test::names_in(scratch / "incoming"), SizeIs(1));
    EXPECT_THAT(test::names_in(scratch / "state"), IsEmpty());
}

TEST_F(File2, BringsAnEmptyFile) {
    send("");
    run();
    EXPECT_TRUE(fs::exists(scratch / "incoming/file.bin"));
}

// Fills a network of 1 Gbit/s. Single losses are mended without a pause, also with an older peer.
TEST_F(File2, KeepsItsPace) {
    older = true;
    for (const auto& [lost, speed] : {std::pair(0.0, 90e6), {0.001, 12e6}, {0.02, 4e6}}) {
        there.lost = back.lost = lost;
        const auto start = now;
        send(noise(16 << 20));
        run();
        const std::chrono::duration<double> taken = now - start;
        EXPECT_GT((16 << 20) / taken.count(), speed) << lost;
    }
}

// 60 Mbit/s, 50 ms there and back.
TEST_F(File2, FillsARoadThatLosesPackets) {
    constexpr std::size_t width = 26, size = 30 << 20;
    there.width = width;
    there.queue = 430;
    there.length = back.length = 8;
    for (const double lost : {0.02, 0.05}) {
        there.lost = back.lost = lost;
        const auto start = now;
        send(noise(size));
        double waited = 0, turns = 0;
        for (; turn(); ++turns) waited += double(there.waiting()) / width * 3;
        const std::chrono::duration<double> taken = now - start;
        EXPECT_GT(size / taken.count(), 0.75 * width * 800 / 0.003) << lost;
        EXPECT_LT(waited / turns, 30) << "ms; " << lost;
    }
}

// 20 Mbit/s, 20 ms each way, 200 ms of queue: what the session's pictures and input wait for has to stay short.
TEST_F(File2, FillsANarrowRoadAndNotItsQueue) {
    constexpr std::size_t width = 8;
    there.width = width;
    there.queue = 530;
    there.length = back.length = 7;
    for (const double lost : {0.0, 0.005}) {
        there.lost = back.lost = lost;
        const auto start = now;
        send(noise(10 << 20));
        double waited = 0, turns = 0;
        std::size_t longest = 0;
        for (; turn(); ++turns) {
            waited += double(there.waiting()) / width * 3;
            longest = std::max(longest, there.waiting());
        }
        const std::chrono::duration<double> taken = now - start;
        EXPECT_GT((10 << 20) / taken.count(), 0.8 * width * 800 / 0.003) << lost;
        EXPECT_LT(waited / turns, 50) << "ms; " << lost;
        EXPECT_LT(longest, there.queue) << lost;
    }
}

TEST_F(File2, GivesUpOnAPeerThatIsSilent) {
    const auto start = now;
    there.silent = true;
    send("x");
    run();
    EXPECT_THAT(sender_sees.last(), HasSubstr("File2 не поддерживается"));
    EXPECT_GE(now - start, 10s);
    EXPECT_LT(now - start, 11s);
}

// It could keep the file and its places busy for ever.
TEST_F(File2, GivesUpOnAPeerThatConfirmsSingleBytes) {
    send(noise(100'000));
    const auto end = now + 1min;
    for (std::uint64_t bytes = 0; job->step(now); now += 3ms) {
        ASSERT_LT(now, end);
        there.deliver([&](const File2Msg& message) {
            if (const auto* probe = std::get_if<Probe>(&message)) job->on_reply(Ready{probe->id}, now);
            if (const auto* offer = std::get_if<Offer>(&message)) job->on_reply(Have{offer->id, 0}, now);
            const auto* chunk = std::get_if<Chunk>(&message);
            if (!chunk) return;
            job->on_reply(Ahead{chunk->id, {{1, 2}, {chunk->offset, ~0ull}, {0, 7}}}, now);
            if (bytes < 799) job->on_reply(Ack{chunk->id, ++bytes}, now);
        });
    }
    EXPECT_THAT(sender_sees.last(), HasSubstr("подтверждения байтов не получены"));
    EXPECT_EQ(confirmed(), 0u);
}

TEST_F(File2, TellsBothSidesWhyAFileDidNotArrive) {
    const auto outcome = [&](std::string_view content, auto meanwhile) {
        terms = {.files = true, .checked = true, .size = 5'000'000};
        test::write_text(scratch / "file.bin", content);
        start(scratch / "file.bin");
        for (int i = 0; i < 8; ++i) turn();
        meanwhile();
        run();
        EXPECT_FALSE(sender_sees.progress.back().ok);
        EXPECT_FALSE(receiver_sees.progress.back().ok);
        EXPECT_TRUE(receiver_sees.progress.back().finished);
        return sender_sees.last();
    };
    const auto content = noise(4'900'000);
    EXPECT_EQ(outcome(noise(5'000'001), [] {}), "Файл file.bin: размер файла запрещён политикой принимающего ПК");
    EXPECT_EQ(outcome(content, [&] { terms.checked = false; }), "Файл file.bin: приём файлов отозван");
    EXPECT_EQ(outcome(content, [&] { receiver.revoke(); }), "Файл file.bin: приём отозван сменой политики размера");
    // The file changes between the reading for its digest and the sending.
    EXPECT_EQ(outcome(content, [&] { test::write_text(scratch / "file.bin", noise(4'899'999) + "x"); }),
              "Файл file.bin: файл менялся, пока передавался");
    EXPECT_THAT(test::names_in(scratch / "incoming"), IsEmpty());
}

TEST_F(File2, TellsBothSidesThatTheDiskIsFull) {
    fs::create_directory(scratch / "incoming");
    bool may_mount = false;
    // What a thread mounts goes with it.
    std::thread([&] {
        may_mount = unshare(CLONE_NEWNS) == 0 && mount("", "/", "", MS_REC | MS_PRIVATE, "") == 0 &&
                    mount("", (scratch / "incoming").c_str(), "tmpfs", 0, "size=1m") == 0;
        if (!may_mount) return;
        send(noise(2 << 20));
        run();
        for (const auto* seen : {&sender_sees, &receiver_sees}) {
            EXPECT_EQ(seen->last(), "Файл file.bin: на диске нет места");
            EXPECT_FALSE(seen->progress.back().ok);
        }
        EXPECT_THAT(test::names_in(scratch / "incoming"), IsEmpty());
    }).join();
    if (!may_mount) GTEST_SKIP() << "only root can mount a small disk";
}

TEST_F(File2, EndsWhenItIsCancelled) {
    send(noise(8 << 20));
    for (int i = 0; i < 20; ++i) turn();
    EXPECT_TRUE(receiver.busy());
    job->cancel();
    there.deliver([&](const File2Msg& message) { receiver.on_message(message, now); });
    EXPECT_FALSE(receiver.busy());
    EXPECT_THAT(test::names_in(scratch / "incoming"), IsEmpty());
    EXPECT_EQ(receiver_sees.last(), "Файл file.bin: передача отменена");
}

TEST_F(File2, PublishesNothingOnceItWasCancelled) {
    std::vector<std::move_only_function<void()>> waiting;
    bool slow = false;
    intake.worker = [&](std::move_only_function<void()> work) { slow ? waiting.push_back(std::move(work)) : work(); };
    send("");
    while (!receiver.busy()) turn();
    slow = true;
    while (waiting.empty()) turn();
    job->cancel();
    turn();
    for (auto& work : std::exchange(waiting, {})) work();
    slow = false;
    waiting.clear();
    EXPECT_EQ(receiver_sees.last(), "Файл file.bin: передача отменена");
    EXPECT_THAT(test::names_in(scratch / "incoming"), IsEmpty());
}

// The receiver alone, and what it answers.
struct File2Answers : File2 {
    Id id{1};
    const std::string content = noise(2000);

    File2Answers() { ask(Probe{id}); }
    std::string ask(const File2Msg& message) {
        receiver.on_message(message, now);
        receiver.step(now);
        std::string answer;
        back.deliver([&](const File2Msg& message) { answer += describe(message); });
        return answer;
    }
    static std::string describe(const File2Msg& message) {
        if (const auto* have = std::get_if<Have>(&message)) return "have " + std::to_string(have->bytes);
        if (const auto* ack = std::get_if<Ack>(&message)) return "ack " + std::to_string(ack->bytes);
        if (const auto* failure = std::get_if<Fail>(&message)) return failure->reason;
        if (const auto* ahead = std::get_if<Ahead>(&message)) {
            std::string parts;
            for (const auto& [from, to] : ahead->parts) parts += fmt::format(", {} to {}", from, to);
            return parts;
        }
        return std::holds_alternative<Published>(message) ? "published" : "?";
    }
    std::string offer(const Id& id) { return ask(Offer{id, "a.txt", 2000, proto::sha256(as_bytes(content))}); }
    std::string chunk(std::size_t offset, std::size_t size) {
        const auto part = as_bytes(content).subspan(offset, size);
        return ask(Chunk{id, offset, Bytes(part.begin(), part.end())});
    }
};

TEST_F(File2Answers, TakesChunksInAnyOrder) {
    EXPECT_EQ(offer(id), "have 0");
    EXPECT_EQ(chunk(1600, 400), "ack 0");
    EXPECT_EQ(chunk(800, 800), "ack 0");
    EXPECT_EQ(chunk(800, 800), "ack 0, 800 to 2000");
    EXPECT_EQ(ask(Commit{id}), "ack 0");
    EXPECT_EQ(chunk(0, 800), "ack 2000");
    EXPECT_EQ(chunk(0, 800), "ack 2000");
    EXPECT_EQ(offer(id), "have 2000");
    EXPECT_EQ(ask(Commit{id}), "published");
    // Whatever is asked again
    EXPECT_EQ(ask(Commit{id}), "published");
    EXPECT_EQ(offer(id), "published");
    EXPECT_EQ(ask(Offer{id, "b.txt", 2000, {}}), "идентичность передачи изменилась");
    EXPECT_EQ(test::read_text(scratch / "incoming/a.txt"), content);
}

TEST_F(File2Answers, EndsATransferWhoseChunksContradictEachOther) {
    const struct {
        std::vector<std::pair<std::size_t, std::size_t>> chunks;
        std::string answer;
    } cases[] = {{{{0, 800}, {400, 800}}, "кусок перекрывает записанный префикс"},
                 {{{800, 800}, {1200, 800}}, "куски перекрываются"},
                 {{{1200, 800}, {800, 800}}, "куски перекрываются"},
                 {{{400, 800}, {0, 800}}, "кусок перекрывает pending"}};
    for (const auto& [chunks, answer] : cases) {
        EXPECT_EQ(offer(id), "have 0");
        std::string last;
        for (const auto& [offset, size] : chunks) last = chunk(offset, size);
        EXPECT_EQ(last, answer);
        ++id[0];
    }
    offer(id);
    EXPECT_EQ(ask(Chunk{id, 1999, {1, 2}}), "кусок вне границ");
}

// The peer itself can have it so, at any moment.
TEST_F(File2Answers, SurvivesAPeerThatGoesOnWithAFileWhichItMayNoLongerSend) {
    EXPECT_EQ(offer(id), "have 0");
    for (const std::size_t offset : {0, 800, 1600}) chunk(offset, std::min<std::size_t>(800, 2000 - offset));
    receiver.on_message(Commit{id}, now);
    terms.checked = false;
    EXPECT_EQ(chunk(0, 800), "published");
}

TEST_F(File2Answers, RefusesWhatTheSessionMayNotSend) {
    intake.received = Intake::most_in_session - 1999;
    EXPECT_EQ(offer({2}), "квота приёма исчерпана");
    intake.received = 0;
    EXPECT_EQ(offer({3}), "have 0");
    EXPECT_EQ(offer({4}), "другой файл ещё принимается");
    now += 60s;
    EXPECT_EQ(ask(Probe{{3}}), "?приём отозван или истёк срок");
    EXPECT_EQ(ask(Cancel{{5}}), "");
    EXPECT_EQ(offer({5}), "передача отменена");
    // However many they are: of old ones nobody asks any more.
    for (std::uint8_t i = 6; i < 200; ++i) EXPECT_EQ(ask(Cancel{{i}}), "");
    EXPECT_EQ(offer({199}), "передача отменена");
    EXPECT_EQ(offer({200}), "have 0");
}

}  // namespace
}  // namespace qz::transfer
