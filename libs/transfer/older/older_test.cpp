// Both ends of the ways to send that know no digest.
#include <gmock/gmock.h>

#include "transfer/older/receive.h"
#include "transfer/older/send.h"
#include "transfer/remote_disk.h"
#include "transfer/test_peers.h"

namespace qz::transfer {
namespace {

using namespace test_peers;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
namespace fs = std::filesystem;

// The sender on the left, the receiver on the right.
struct OlderWays : test::PersonHere, testing::Test {
    test::ScratchDir scratch;
    Instant now = Clock::now();
    Seen sender_sees, receiver_sees;
    Road<Bytes> there, back;
    Terms terms{.files = true, .checked = true, .size = 1 << 20};
    Intake intake{at_once, receiver_sees.report(), [&] { return terms; }, scratch / "incoming"};
    std::vector<Path> shelf;

    DiskServer disk{intake, {[&](ByteView payload) { return answer(payload), true; }, [] { return 100; }}};
    OlderUploadReceiver uploads{intake, [&](ByteView payload) { answer(payload); },
                                [&](std::string folder) { return disk.upload_place(std::move(folder)); }};
    bool confirms = true;  // an older receiver does not
    OlderFileReceiver files{intake,
                            [&](const proto::FileMsg&) { answer(proto::pack<proto::DiskMsg>(proto::disk::Deny{})); },
                            [&](const proto::DiskMsg& message) { answer(proto::pack(message)); },
                            [&] { return [&](std::vector<Path> whole) { shelf = std::move(whole); }; }};

    OlderSend::Peer peer{[&](ByteView payload) { return there.send(Bytes(payload.begin(), payload.end())); },
                         [&] { return room; }, [&](ByteView) { ++cancelled; }};
    std::size_t room = 1000;
    int cancelled = 0;
    std::uint32_t last_file = 0;
    std::optional<OlderSend> job;
    bool loses_start = false;
    bool says_nothing = false;  // the receiver, whatever happens to the file
    int lossy_tries = 0;
    std::size_t shown = 0;  // entries of a folder that has more

    std::optional<event::DiskList> list() {
        if (says_nothing) there.lost = lossy_tries-- > 0 ? 0.3 : 0;
        event::DiskList found;
        if (shown) found.rows.resize(shown);
        if (shown) return found;
        for (const auto& file : fs::directory_iterator(scratch / "incoming"))
            if (file.is_regular_file()) found.rows.push_back({file.path().filename(), false, file.file_size()});
        return found;
    }

    void answer(ByteView payload) { back.send(Bytes(payload.begin(), payload.end())); }

    void put(std::string_view content, const Path& remote, FileRights rights = {}) {
        test::write_text(scratch / "local.txt", content);
        job.emplace(put_job(at_once, peer, sender_sees.report(),
                            {to_peer_path(remote), scratch / "local.txt", std::move(rights)}, [&] { return list(); }));
    }
    void send(std::string content) {
        auto source = memory_source("data.txt", Bytes(content.begin(), content.end()));
        job.emplace(
            at_once, peer, sender_sees.report(), [source]() -> Result<Source> { return source; },
            [id = ++last_file](const Source& source) { return file_form(id, source); });
    }

    // Delivers to the receiver that `Set` is for, until the sender has ended.
    template <class Set>
    OlderSend::State run(auto& receiver) {
        for (auto state = OlderSend::State::sending;; now += 3ms) {
            if (state != OlderSend::State::sending) return state;
            there.silent = std::exchange(loses_start, false);
            state = job->step(now);
            there.deliver([&](const Bytes& payload) {
                std::visit(
                    [&](const auto& message) {
                        if constexpr (requires { receiver.on(message, now); })
                            receiver.on(message, now);
                        else if constexpr (requires { receiver.on(message); })
                            receiver.on(message);
                    },
                    *proto::unpack<Set>(payload));
            });
            receiver.step();
            back.deliver([&](const Bytes& payload) {
                const auto message = *proto::unpack<proto::DiskMsg>(payload);
                if (const auto* have = std::get_if<proto::disk::Have>(&message)) {
                    if (confirms) job->confirmed(*have, now);
                } else if (const auto* ack = std::get_if<proto::disk::Ack>(&message)) {
                    if (confirms) job->confirmed(*ack, now);
                } else if (const auto* ahead = std::get_if<proto::disk::Ahead>(&message)) {
                    if (confirms) job->confirmed(*ahead, now);
                } else if (!says_nothing) {
                    job->refused("отказ");
                }
            });
        }
    }
    OlderSend::State run_put() { return run<proto::DiskMsg>(uploads); }
    OlderSend::State run_file() { return run<proto::FileMsg>(files); }
};

const std::string content(30'000, 'x');
constexpr auto sent = OlderSend::State::sent, failed = OlderSend::State::failed;

TEST_F(OlderWays, LoseNothingOnABadRoad) {
    fs::create_directory(scratch / "incoming");
    there.lost = back.lost = 0.05;
    there.late = back.late = 0.1;
    for (int i = 0; i < 20; ++i) {
        loses_start = i % 2;
        put(content, scratch / "incoming");
        ASSERT_EQ(run_put(), sent);
        ASSERT_EQ(test::read_text(scratch / "incoming/local.txt"), content);
        loses_start = i % 2;
        send(content);
        ASSERT_EQ(run_file(), sent);
        ASSERT_EQ(test::read_text(scratch / "incoming/data.txt"), content);
        for (const auto& name : test::names_in(scratch / "incoming")) fs::remove(scratch / "incoming" / name);
    }
    EXPECT_THAT(receiver_sees.log, testing::SizeIs(40));
}

// 50 ms there and back. If one lost piece were mended each time, it would take longer than 1 s.
TEST_F(OlderWays, AreFastOnARoadThatLosesPackets) {
    there.length = back.length = 8;
    there.lost = back.lost = 0.02;
    const std::string large(1 << 20, 'x');
    const auto taken = [&](auto run) {
        const auto start = now;
        EXPECT_EQ(run(), sent);
        return now - start;
    };
    fs::create_directory(scratch / "incoming");
    put(large, scratch / "incoming");
    EXPECT_LT(taken([&] { return run_put(); }), 1s);
    send(large);
    EXPECT_LT(taken([&] { return run_file(); }), 1s);
}

// The answer to the start comes when everything was sent already.
TEST_F(OlderWays, WaitForAnswersOfASlowRoad) {
    there.length = back.length = 200;
    for (int i = 0; i < 2; ++i) {
        send(content);
        EXPECT_EQ(run_file(), sent);
    }
    EXPECT_THAT(sender_sees.log, ElementsAre("data.txt 30000 ok", "data.txt 30000 ok"));
    EXPECT_EQ(test::read_text(scratch / "incoming/data-2.txt"), content);
}

// The receiver knows only the upload before, which looks as if this one had arrived.
TEST_F(OlderWays, DoNotTakeTheLastUploadForThisOne) {
    fs::create_directory(scratch / "incoming");
    for (const bool starts : {true, false}) {
        put(content, scratch / "incoming");
        there.silent = !starts;
        if (!starts)
            for (const auto end = now + 750ms; now < end; now += 3ms) job->step(now);
        EXPECT_EQ(run_put(), starts ? sent : failed);
        fs::remove(scratch / "incoming/local.txt");
    }
}

TEST_F(OlderWays, GoOnWithAReceiverWhoseFirstAnswersGotLost) {
    const auto until = now + 1100ms;
    peer.room = [&] {
        back.silent = now < until;
        return room;
    };
    const std::string long_content(300'000, 'x');
    send(long_content);
    EXPECT_EQ(run_file(), sent);
    EXPECT_EQ(test::read_text(scratch / "incoming/data.txt"), long_content);
}

// Nothing at all comes from the receiver: that makes it no older one, which would get the pieces without being asked.
TEST_F(OlderWays, BeginOnceTheRoadIsBack) {
    const auto silent_since = now;
    bool back_again = false;
    peer.heard = [&] { return back_again ? now : silent_since; };
    send(content);
    there.silent = true;
    for (const auto end = now + 4s; now < end; now += 3ms) ASSERT_EQ(job->step(now), OlderSend::State::sending);
    back_again = true;
    EXPECT_EQ(run_file(), sent);
    EXPECT_EQ(test::read_text(scratch / "incoming/data.txt"), content);
}

// The road is away from the first step on, and the disk takes its time.
TEST_F(OlderWays, WaitForASlowDiskWhileTheRoadIsAway) {
    std::move_only_function<void()> opening;
    const auto slow = [&](std::move_only_function<void()> work) { opening = std::move(work); };
    const auto source = memory_source("data.txt", {1});
    job.emplace(
        slow, peer, sender_sees.report(), [&]() -> Result<Source> { return source; },
        [](const Source& source) { return file_form(1, source); });
    for (int i = 0; i < 1000; ++i, now += 3ms) {
        job->excuse(3ms);
        ASSERT_EQ(job->step(now), OlderSend::State::sending) << job->failure();
    }
    opening();
}

// It ends when all has been said to a receiver that confirms nothing.
TEST_F(OlderWays, DoNotTakeADeadRoadForAConsentingReceiver) {
    confirms = false;
    const auto dies = now + 1s;
    peer.heard = [&] {
        there.silent = now >= dies;
        return std::min(now, dies);
    };
    send(std::string(1 << 20, 'x'));
    EXPECT_EQ(run_file(), failed);
    EXPECT_EQ(sender_sees.last(), "Файл data.txt: публикация не подтверждена: результат неизвестен");
}

TEST_F(OlderWays, GiveUpOnARoadThatTakesNothingMore) {
    for (const bool from_the_start : {true, false}) {
        room = from_the_start ? 0 : 1000;
        send(std::string(1 << 20, 'x'));
        const auto start = now;
        while (job->step(now) == OlderSend::State::sending) {
            now += 3ms;
            if (now - start > 900ms) room = 0;
            ASSERT_LT(now - start, 1min);
        }
        EXPECT_EQ(sender_sees.log.back(), "data.txt 1048576 failed");
        EXPECT_EQ(cancelled, from_the_start ? 0 : 1);
    }
}

// Whether it lies there can't be seen in a listing that was cut.
TEST_F(OlderWays, GoOnceIntoAFolderOfHundreds) {
    confirms = false;
    for (int i = 0; i < 500; ++i) test::write_text(scratch / "incoming" / std::to_string(i), "");
    shown = 400;
    put(content, scratch / "incoming");
    EXPECT_EQ(run_put(), sent);
    EXPECT_THAT(receiver_sees.log, ElementsAre("local.txt 30000 ok"));
}

TEST_F(OlderWays, BringAFileToOlderPeers) {
    confirms = false;
    put(content, scratch / "incoming");
    fs::create_directory(scratch / "incoming");
    const auto start = now;
    EXPECT_EQ(run_put(), sent);
    EXPECT_GE(now - start, 2s) << "a refusal could still have come";
    EXPECT_EQ(test::read_text(scratch / "incoming/local.txt"), content);
    EXPECT_THAT(receiver_sees.log, ElementsAre("local.txt 30000 ok"));

    there.late = 0.1;
    send(content);
    EXPECT_EQ(run_file(), sent);
    EXPECT_EQ(test::read_text(scratch / "incoming/data.txt"), content);
    EXPECT_EQ(receiver_sees.last(), "Файл: " + (scratch / "incoming/data.txt").string());
}

TEST_F(OlderWays, SendAgainWhatASilentPeerHasDropped) {
    confirms = false;
    says_nothing = true;
    test::write_text(scratch / "incoming/of the same size", std::string(content.size(), 'y'));
    for (const int dropped : {0, 2, 3}) {
        lossy_tries = dropped;
        put(content, scratch / "incoming");
        EXPECT_EQ(run_put(), dropped < 3 ? sent : failed) << dropped;
        EXPECT_EQ(test::read_text(scratch / "incoming/local.txt"), dropped < 3 ? content : "") << dropped;
        fs::remove(scratch / "incoming/local.txt");
    }
    EXPECT_EQ(sender_sees.last(), "Файл local.txt: не дошёл");
}

// Silence means success, so whatever goes wrong has to be answered.
TEST_F(OlderWays, TellTheSenderWhenItDidNotArrive) {
    fs::create_directories(scratch / "incoming/sub");
    const auto fails = [&](auto way, auto start) {
        receiver_sees = {};
        start();
        EXPECT_EQ(way(), failed);
        if (!sender_sees.progress.empty()) EXPECT_FALSE(sender_sees.progress.back().ok);
        there.lost = 0;
        terms.files = true;
    };
    const auto both = [&](auto before) {
        fails([&] { return run_put(); }, [&] { before(), put(content, scratch / "incoming"); });
        fails([&] { return run_file(); }, [&] { before(), send(content); });
    };
    both([&] { terms.files = false; });
    both([&] { intake.received = Intake::most_in_session - 29'999; });
    intake.received = 0;
    confirms = false;
    both([&] { there.lost = 0.3; });
    confirms = true;
    terms.size = 29'999;
    both([] {});
    terms.size = 1 << 20;
    fails([&] { return run_put(); }, [&] { put(content, scratch.path()); });  // a folder that is not open to the peer
    EXPECT_THAT(test::names_in(scratch / "incoming"), ElementsAre("sub"));
}

TEST_F(OlderWays, TakeTheNextUploadWhileTheLastOneIsBeingPublished) {
    using namespace proto::disk;
    fs::create_directory(scratch / "incoming");
    const auto folder = to_peer_path(scratch / "incoming");
    std::vector<std::move_only_function<void()>> waiting;
    intake.worker = [&](std::move_only_function<void()> work) { waiting.push_back(std::move(work)); };
    uploads.on(Aim{folder, "a", 1}, now);
    uploads.on(Data{0, {'a'}}, now);
    uploads.on(Done{});
    uploads.on(Aim{folder, "b", 2}, now);
    uploads.on(Data{0, {'b', 'b'}}, now);
    uploads.on(Done{});
    while (!waiting.empty()) {
        for (auto& work : std::exchange(waiting, {})) work();
        uploads.step();
    }
    EXPECT_THAT(receiver_sees.log, ElementsAre("a 1 ok", "b 2 ok"));
    std::vector<std::string> laid_down;
    back.deliver([&](const Bytes& payload) {
        const auto message = *proto::unpack<proto::DiskMsg>(payload);
        if (const auto* have = std::get_if<Have>(&message); have && have->bytes) laid_down.push_back(have->name);
    });
    EXPECT_THAT(laid_down, ElementsAre("b")) << "the sender has gone on from the other one";
}

TEST_F(OlderWays, GatherTheFilesOfAClipboard) {
    using namespace proto::file;
    const auto add = [&](std::uint32_t id, const std::string& name, std::size_t size) {
        files.on(ShelfOffer{id, name, std::uint32_t(size)}, now);
        files.on(Chunk{id, 0, Bytes(600, 'x')}, now);
        files.on(End{id});
    };
    add(1, "a.txt", 600);
    add(2, "short.txt", 601);
    add(3, "b.txt", 600);
    files.on(ShelfOffer{4, "c.txt", 600}, now);
    files.on(End{3});  // repeated, and late
    files.on(Chunk{4, 0, Bytes(600, 'x')}, now);
    files.on(End{4});
    files.on(ShelfDone{});
    files.step();
    const auto folder = shelf.front().parent_path();
    EXPECT_THAT(shelf, ElementsAre(folder / "a.txt", folder / "b.txt", folder / "c.txt"));

    // A corrected file keeps its name.
    add(5, "a.txt", 600);
    files.on(ShelfDone{});
    files.step();
    EXPECT_THAT(shelf, ElementsAre(testing::Property(&fs::path::filename, "a.txt")));

    files.on(ShelfOffer{6, "film", 601}, now);
    files.on(proto::disk::Abort{"film"});
    files.on(ShelfDone{});
    files.step();
    EXPECT_THAT(test::names_in(scratch / "incoming"), SizeIs(2)) << "no empty folder stays";
}

TEST_F(OlderWays, AnswerOlderPeersHowMuchHasArrived) {
    using namespace proto::disk;
    std::vector<std::string> answers;
    OlderOfferReceiver offers{intake, [&](ByteView payload) {
                                  const auto message = *proto::unpack<proto::DiskMsg>(payload);
                                  if (const auto* have = std::get_if<Have>(&message))
                                      answers.push_back("have " + std::to_string(have->bytes));
                                  if (const auto* ack = std::get_if<Ack>(&message))
                                      answers.push_back("ack " + std::to_string(ack->bytes));
                                  if (const auto* failure = std::get_if<Fail>(&message))
                                      answers.push_back(failure->text);
                                  if (std::holds_alternative<Abort>(message)) answers.push_back("abort");
                              }};
    const auto said = [&] { return std::exchange(answers, {}); };
    const auto piece = [&](std::uint64_t number) { offers.on(FileData{"a.txt", number * 800, Bytes(800, 'a')}, now); };

    offers.on(FileStart{"a.txt", 16'000}, now);
    for (int i : {0, 1, 3, 1, 2}) piece(i);
    EXPECT_THAT(said(), ElementsAre("have 0", "ack 1600", "ack 1600"));
    offers.on(FileStart{"a.txt", 16'000}, now);
    offers.on(FileStart{"a.txt", 16'001}, now);
    offers.on(FileStart{"b.txt", 16'000}, now);
    EXPECT_THAT(said(),
                ElementsAre("have 3200", "размер передаваемого файла изменился", "другой файл ещё принимается"));
    for (int i = 4; i < 20; ++i) piece(i);
    EXPECT_THAT(said(), ElementsAre("ack 15200"));
    offers.on(FileEnd{"a.txt"});
    offers.step();
    EXPECT_THAT(said(), ElementsAre("ack 16000"));
    EXPECT_EQ(test::read_text(scratch / "incoming/a.txt"), std::string(16'000, 'a'));

    offers.on(FileStart{"a.txt", 16'000}, now);
    offers.on(FileStart{"b.txt", 100}, now);
    offers.on(FileData{"b.txt", 0, Bytes(101)}, now);
    EXPECT_THAT(said(), ElementsAre("старый протокол: повтор имени; нужен новый сеанс", "have 0", "abort"));
    EXPECT_THAT(test::names_in(scratch / "incoming"), ElementsAre("a.txt"));
}

}  // namespace
}  // namespace qz::transfer
