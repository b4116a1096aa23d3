#include "transfer/clipboard/sync.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <deque>

#include "platform/sessions.h"
#include "proto/sha256.h"
#include "support/run.h"
#include "support/scratch.h"
#include "transfer/older/receive.h"
#include "transfer/test_peers.h"

namespace qz::clip {
namespace {

using proto::Channel;
using testing::ElementsAre;
using testing::IsEmpty;

// One copy, in all its forms.
struct Copy {
    std::optional<std::string> text;
    std::optional<std::vector<std::string>> files;
    std::optional<Bytes> image;
    bool secret = false;
};

// A PC's clipboard in memory.
struct Board {
    std::mutex lock;
    std::uint32_t changes = 1;
    Copy content;
    std::atomic<int> asked = 0;         // for its changes: twice by the first look
    std::function<void()> after_write;  // once, as soon as something was put there
    bool silent = false;                // once: its program is too slow to answer

    void copy(Copy value) {
        const std::lock_guard guard(lock);
        content = std::move(value);
        ++changes;
    }
    Copy paste() {
        const std::lock_guard guard(lock);
        return content;
    }
};

class BoardAccess : public Access {
public:
    explicit BoardAccess(Board& board) : board_(board) {}
    std::optional<std::uint32_t> change(const Grant&) override {
        const std::lock_guard guard(board_.lock);
        ++board_.asked;
        return board_.changes;
    }
    std::optional<Snapshot> read(const Grant&) override {
        if (std::exchange(board_.silent, false)) {
            const std::lock_guard guard(board_.lock);
            board_.changes += 2 * platform::Clipboard::most_copies;
            return Snapshot{};
        }
        auto found = board_.paste();
        if (found.text) return Snapshot{Text{*found.text, found.secret}};
        if (found.files) {
            Files list{*found.files};
            for (const auto& path : list.paths) list.state += std::hash<std::string>()(path + test::read_text(path));
            return Snapshot{list};
        }
        if (found.image) return Snapshot{Image{*found.image}};
        return Snapshot{};
    }
    std::optional<Applied> apply(const Value& value, std::uint32_t change, const Grant& grant) override {
        if (this->change(grant) != change) return Applied::stale;
        Copy content;
        if (const auto* text = std::get_if<Text>(&value)) {
            content.text = platform::with_plain_lines(text->text);
            content.secret = text->secret;
        }
        if (const auto* files = std::get_if<Files>(&value)) content.files = files->paths;
        if (const auto* image = std::get_if<Image>(&value)) content.image = image->dib;
        board_.copy(std::move(content));
        if (const auto next = std::exchange(board_.after_write, {})) next();
        return Applied::applied;
    }

private:
    Board& board_;
};

// One end of a session.
struct Pc {
    explicit Pc(bool incoming) : incoming(incoming) {}

    Board board;
    bool incoming, viewed = !incoming, beside = false, connected = true, away = false, gets_file = false;
    bool files_allowed = true;
    std::optional<Instant> heard;  // long ago
    double loss = 0;
    std::uint32_t rights = 15;
    std::size_t room = 1000;
    Exchange exchange, bystander;
    bool has_bystander = incoming;
    std::uint32_t bystander_rights = proto::policy::view;  // who may only look
    std::vector<std::string> log, bystander_log, told;
    int bystander_told = 0;  // that what he copied is gone
    struct Message {
        Channel channel;
        Bytes payload;
        bool surely = false;
    };
    std::deque<Message> out;
    std::size_t sent = 0, largest_turn = 0;
    Sync sync{{.threads = [] { return transfer::test_peers::at_once; },
               .next_file = [this] { return ++last_file; },
               .files_allowed = [this] { return files_allowed; },
               .clipboard = std::make_unique<BoardAccess>(board)}};
    std::uint32_t last_file = 0;

    test::ScratchDir folder;
    transfer::test_peers::Seen seen;
    transfer::Intake intake{transfer::test_peers::at_once, seen.report(),
                            [] { return transfer::Terms{.files = true, .size = 1 << 20}; }, folder / "incoming"};
    transfer::OlderFileReceiver files{
        intake, [](const proto::FileMsg&) {},
        [this](const proto::DiskMsg& message) { out.emplace_back(Channel::disk, proto::pack(message)); },
        [this] {
            return [this, number = sync.begins(peer())](std::vector<platform::Path> shelf) {
                sync.accept(peer(), Files{{shelf.begin(), shelf.end()}}, number);
            };
        }};

    void begin_again(Followed copies = {}) {  // in a new session
        std::destroy_at(&exchange);
        std::construct_at(&exchange)->copies = copies;
    }
    Peer peer() {
        const auto send = [this](bool surely) {
            return [this, surely](Channel channel, ByteView payload) {
                out.emplace_back(channel, Bytes(payload.begin(), payload.end()), surely);
                ++sent;
                return true;
            };
        };
        return {.session = 7,
                .exchange = exchange,
                .incoming = incoming,
                .viewed = viewed,
                .beside = beside,
                .connected = connected,
                .rights = rights,
                .room = room,
                .send = send(false),
                .note = [this](const std::string& line) { log.push_back(line); },
                .tell = [this](const std::string& text) { told.push_back(text); },
                .send_surely = send(true),
                .send_blindly = send(false),
                .loss = loss,
                .away = away,
                .gets_file = gets_file,
                .heard = heard.value_or(Clock::now())};
    }
    Peer colleague() {
        return {.session = 8,
                .exchange = bystander,
                .incoming = true,
                .begun = has_bystander,
                .connected = true,
                .rights = bystander_rights,
                .room = 0,
                .send =
                    [this](Channel, ByteView payload) {
                        const bool gone = proto::parse_image_held(payload).has_value();
                        if (!gone && !(bystander_rights & proto::policy::clipboard)) std::abort();
                        bystander_told += gone;
                        return true;
                    },
                .note = [this](const std::string& line) { bystander_log.push_back(line); },
                .tell = [this](const std::string& text) { told.push_back(text); }};
    }
    void step() {
        const Peer peers[] = {peer(), colleague()};
        const auto before = sent;
        sync.step(peers);
        largest_turn = std::max(largest_turn, sent - before);
        files.step();
    }
    void take(Channel channel, ByteView payload) {
        if (channel == Channel::legacy_files)
            return std::visit(
                [this](const auto& message) {
                    if constexpr (requires { files.on(message); }) files.on(message);
                },
                *proto::unpack<proto::FileMsg>(payload));
        if (channel == Channel::disk) {
            return std::visit(
                [this](const auto& message) {
                    if constexpr (requires { message.bytes + 1; })
                        if (auto& files = exchange.files_out) files->confirmed(message);
                },
                *proto::unpack<proto::DiskMsg>(payload));
        }
        sync.take(peer(), payload);
    }
};

// Where a copied file lies: each copy has a folder of its own.
platform::Path arrived(const Pc& pc, std::string_view name) {
    for (const auto& file : std::filesystem::recursive_directory_iterator(pc.folder / "incoming"))
        if (file.path().filename() == name) return file.path();
    return {};
}
bool has_files(Pc& pc, const std::vector<std::string>& names) {
    const auto files = pc.board.paste().files;
    return files && std::ranges::equal(*files, names, {}, [](const std::string& file) {
               return platform::Path(file).filename().string();
           });
}

struct SyncTest : testing::Test {
    test::ScratchVariable display{"DISPLAY", ":77"};  // somebody is at the PC
    Pc supported{true}, specialist{false};
    int lose_every = 0;

    void SetUp() override {  // what is copied from now on counts
        ASSERT_TRUE(until([&] { return supported.board.asked > 2 && specialist.board.asked > 2; }));
    }
    void deliver(Pc& from, Pc& to) {
        static int count = 0;
        for (; !from.out.empty(); from.out.pop_front()) {
            const auto& [channel, payload, surely] = from.out.front();
            if (surely || !lose_every || ++count % lose_every) to.take(channel, payload);
        }
    }
    bool until(auto done) {
        return repeat(done, [this] {
            supported.step();
            specialist.step();
            deliver(supported, specialist);
            deliver(specialist, supported);
        });
    }
    // The same while the supported PC talks to somebody else, or to nobody.
    bool until(auto done, auto peer) {
        return repeat(done, [&] {
            supported.step();
            for (; !supported.out.empty(); supported.out.pop_front()) peer(supported.out.front().payload);
        });
    }
    static void nobody(ByteView) {}
    // Each turn takes 3 ms, however slow the machine is.
    static bool repeat(auto done, auto step) {
        for (int i = 0; i < 5000; ++i) {
            const auto end = Clock::now() + 3ms;
            step();
            if (done()) return true;
            while (test::others_work()) std::this_thread::sleep_for(100us);  // the clipboards' threads
            advance_clock(end - Clock::now());
        }
        return false;
    }
    void pass(Clock::duration time) {
        const auto end = Clock::now() + time;
        until([&] { return Clock::now() >= end; });
    }
};

TEST_F(SyncTest, CopiesGoBothWaysAndNothingComesBack) {
    supported.board.copy({.text = "один\r\nдва"});
    ASSERT_TRUE(until([&] { return specialist.board.paste().text == "один\nдва"; }));
    pass(2s);
    EXPECT_EQ(specialist.sent, 0u);
    EXPECT_THAT(supported.log, ElementsAre("Буфер обмена: текст отправлен специалисту"));

    specialist.board.copy({.text = "два"});
    ASSERT_TRUE(until([&] { return supported.board.paste().text == "два"; }));
    pass(2s);
    EXPECT_EQ(supported.sent, 1u);
    EXPECT_EQ(specialist.sent, 1u);
    EXPECT_THAT(specialist.log, IsEmpty());

    // The same text once more, after something else
    supported.board.copy({.text = "один"});
    EXPECT_TRUE(until([&] { return specialist.board.paste().text == "один"; }));
}

TEST_F(SyncTest, WhatIsCopiedTheMomentSomethingComesIsNotTakenForThat) {
    auto& board = supported.board;
    for (const int round : {1, 2}) {
        const auto own = fmt::format("own {}", round);
        board.after_write = [&] { board.copy({.text = own}); };
        specialist.board.copy({.text = fmt::format("his {}", round)});
        EXPECT_TRUE(until([&] { return specialist.board.paste().text == own; }));
    }
    test::write_text(specialist.folder / "letter", "x");
    board.after_write = [&] { board.silent = true; };
    specialist.board.copy({.files = {{specialist.folder / "letter"}}});
    ASSERT_TRUE(until([&] { return has_files(supported, {"letter"}); }));
    const auto sent = supported.sent;
    pass(5s);
    EXPECT_EQ(supported.sent, sent) << "nobody here has copied it";
}

TEST_F(SyncTest, CopiedAnewGoesAnewUnlessThePeerStillHasIt) {
    const auto comes = [&](Pc& from, Pc& to, const Copy& copied) {
        from.board.copy(copied);
        return until([&] {
            const auto there = to.board.paste();
            return there.text == copied.text && there.image == copied.image;
        });
    };
    const Copy text{.text = "text"}, image{.image = Bytes(5000, 1)};
    for (auto [from, to] : {std::pair(&specialist, &supported), {&supported, &specialist}}) {
        ASSERT_TRUE(comes(*from, *to, text));
        ASSERT_TRUE(comes(*from, *to, image));
        ASSERT_TRUE(comes(*from, *to, text));

        // Programs that keep copies copy everything once more, at both ends.
        pass(500ms);
        const auto sent = specialist.sent + supported.sent;
        from->board.copy(text);
        to->board.copy(text);
        pass(1s);
        EXPECT_EQ(specialist.sent + supported.sent, sent);

        // What is copied there now never leaves that PC.
        to->board.copy({});
        pass(500ms);
        EXPECT_TRUE(comes(*from, *to, text));
    }

    const auto file = supported.folder / "letter";
    for (const auto* version : {"first", "second"}) {
        test::write_text(file, version);
        supported.board.copy({.files = {{file}}});
        EXPECT_TRUE(until([&] {
            const auto files = specialist.board.paste().files;
            return files && test::read_text(files->front()) == version;
        }));
    }
}

TEST_F(SyncTest, WhatWasCopiedLastIsThereInTheEnd) {
    test::write_text(supported.folder / "film", std::string(300'000, 'x'));
    supported.room = 1;
    for (const Copy& slow : {Copy{.image = Bytes(300'000, 1)}, {.files = {{supported.folder / "film"}}}}) {
        for (auto* last : {&supported, &specialist}) {
            SCOPED_TRACE(slow.image ? "image" : "file");
            supported.board.copy(slow);
            const auto before = supported.sent;
            ASSERT_TRUE(until([&] { return supported.sent > before + 60; }));
            const auto text = std::to_string(before);
            last->board.copy({.text = text});
            const auto changes = last->board.changes;
            pass(5s);
            EXPECT_EQ(last->board.changes, changes) << "nothing older lay there meanwhile";
            EXPECT_EQ(specialist.board.paste().text, text);
            EXPECT_EQ(supported.board.paste().text, text);
        }
    }
    EXPECT_EQ(std::filesystem::file_size(arrived(specialist, "film")), 300'000u) << "it arrives all the same";
}

TEST_F(SyncTest, WhatIsNotHereAnyMoreMayComeAgain) {
    specialist.viewed = false;
    supported.board.copy({.text = "text"});
    ASSERT_TRUE(until([&] { return supported.sent > 0; }));
    pass(1s);
    EXPECT_FALSE(specialist.board.paste().text);
    specialist.viewed = true;
    pass(300ms);
    supported.board.copy({.text = "text"});
    EXPECT_TRUE(until([&] { return specialist.board.paste().text == "text"; }));

    supported.bystander_rights = 15;
    supported.board.copy({.text = "for both"});
    pass(300ms);
    specialist.board.copy({.text = "new"});
    EXPECT_TRUE(until([&] { return supported.bystander_told > 0; })) << "that it doesn't lie here any more";
}

TEST_F(SyncTest, WhatTheSpecialistCopiedLastIsThereOnceHeTurnsToAPc) {
    const auto turn_after = [&](const Copy& copied, Clock::duration pause = 500ms) {
        specialist.viewed = false;
        pass(200ms);
        specialist.board.copy(copied);
        pass(pause);
        specialist.viewed = true;
        pass(1s);
        return supported.board.paste().text;
    };
    EXPECT_EQ(turn_after({.text = "for both"}), "for both");
    EXPECT_EQ(turn_after({.text = "pa55", .secret = true}), "for both");
    test::write_text(specialist.folder / "letter", "x");
    turn_after({.files = {{specialist.folder / "letter"}}});
    EXPECT_TRUE(has_files(supported, {"letter"}));

    specialist.viewed = false;
    specialist.board.copy({.text = "older"});
    pass(500ms);
    supported.board.copy({.text = "newer"});
    pass(500ms);
    specialist.viewed = true;
    pass(1s);
    EXPECT_EQ(supported.board.paste().text, "newer");

    // What another PC copied stays between the two, until he copies it himself.
    specialist.has_bystander = true;
    specialist.bystander_rights = 15;
    pass(300ms);
    const auto from = specialist.colleague();
    ASSERT_TRUE(specialist.sync.accept(from, Text{"serial number"}, specialist.sync.begins(from)));
    ASSERT_TRUE(until([&] { return specialist.board.paste().text == "serial number"; }));
    specialist.board.copy({.text = "serial number"});  // by a program that keeps copies
    pass(4s);
    EXPECT_EQ(supported.board.paste().text, "newer");
    specialist.board.copy({.text = "serial number"});
    EXPECT_TRUE(until([&] { return supported.board.paste().text == "serial number"; }));
}

TEST_F(SyncTest, ACopyCountsFromItsBeginning) {
    supported.room = 1;
    const Copy picture{.image = Bytes(200'000, 1)}, too_large{.image = Bytes()}, text{.text = "text"};
    const auto lies_there = [&](const Copy& copied) {
        const auto there = supported.board.paste();
        return there.text == copied.text && there.image == copied.image;
    };
    // The specialist turns to a PC while something is on its way from there, or can't come.
    for (const auto& hers : {picture, too_large, Copy{.text = "pa55", .secret = true}}) {
        for (const bool she_is_last : {true, false}) {
            specialist.viewed = false;
            for (const bool she : {!she_is_last, she_is_last}) {
                (she ? supported : specialist).board.copy(she ? hers : text);
                pass(500ms);
            }
            specialist.viewed = true;
            pass(5s);
            EXPECT_TRUE(lies_there(she_is_last ? hers : text)) << (hers.text ? "secret" : "picture") << she_is_last;
        }
    }
    // Her password doesn't travel, and her file still does when he copies something for her PC.
    test::write_text(supported.folder / "film", std::string(500'000, 'x'));
    specialist.viewed = false;
    for (auto [pc, copied] : {std::pair(&supported, Copy{.files = {{supported.folder / "film"}}}),
                              {&supported, {.text = "pa55", .secret = true}},
                              {&specialist, text}}) {
        pc->board.copy(copied);
        pass(300ms);
    }
    ASSERT_TRUE(supported.exchange.files_out);
    ASSERT_TRUE(until([&] { return !supported.exchange.files_out; }));
    pass(500ms);
    specialist.viewed = true;
    pass(5s);
    EXPECT_TRUE(lies_there(text));

    // She copies the same once more after him.
    for (auto [pc, copied] : {std::pair(&supported, "hers"), {&specialist, "his"}, {&supported, "hers"}}) {
        pc->board.copy({.text = copied});
        pass(500ms);
        specialist.viewed = false;
    }
    specialist.viewed = true;
    pass(1s);
    EXPECT_EQ(supported.board.paste().text, "hers");

    // A password's time is over: nobody has copied that.
    specialist.viewed = false;
    for (auto [pc, copied] : {std::pair(&supported, Copy{.text = "pa55", .secret = true}),
                              {&specialist, {.text = "for that PC"}},
                              {&supported, {}}}) {
        pc->board.copy(copied);
        pass(500ms);
    }
    specialist.viewed = true;
    EXPECT_TRUE(until([&] { return supported.board.paste().text == "for that PC"; }));

    // He copies the same once more while something comes.
    supported.board.copy(picture);
    pass(500ms);
    specialist.board.copy({.text = "for that PC"});
    pass(5s);
    EXPECT_EQ(specialist.board.paste().text, "for that PC");
    EXPECT_EQ(supported.board.paste().text, "for that PC");
}

TEST_F(SyncTest, WhatWasHeldUpOnTheWayReplacesNothingNewer) {
    const auto comes = [&](const Bytes& part) { supported.take(Channel::clipboard, part); };
    const auto first = proto::text_parts(1, "first"), third = proto::text_parts(3, "third");
    comes(proto::text_parts(2, "second")[0]);
    comes(first[0]);
    pass(1s);
    EXPECT_EQ(supported.board.paste().text, "second");
    comes(proto::image_part(4, 0, Bytes(900)));
    comes(third[0]);
    pass(1s);
    EXPECT_TRUE(supported.board.paste().image);
    const Bytes long_one(900, 'x');  // its last piece is late
    comes(proto::clip_text2_frame(proto::clip_text::Start{1, 900, proto::sha256(long_one)}));
    comes(proto::text_parts(5, "fifth")[0]);
    comes(proto::clip_text2_frame(proto::clip_text::Piece{1, 0, long_one}));
    pass(1s);
    EXPECT_EQ(supported.board.paste().text, "fifth");
    comes(proto::text_parts(0, "of an older peer")[0]);
    EXPECT_TRUE(until([&] { return supported.board.paste().text == "of an older peer"; }));
}

TEST_F(SyncTest, ThePictureOfCellsFromAnOlderPeerDoesNotReplaceTheirText) {
    for (const auto& part : proto::text_parts(2, "1\t2")) supported.take(Channel::clipboard, part);
    supported.take(Channel::clipboard, proto::image_part(1, 0, Bytes(900)));
    ASSERT_TRUE(until([&] { return supported.board.paste().text == "1\t2"; }));
    supported.take(Channel::clipboard, proto::image_part(3, 0, Bytes(900)));
    EXPECT_TRUE(until([&] { return supported.board.paste().image.has_value(); }));
}

TEST_F(SyncTest, SecretsOfThePersonStayAndThoseOfTheSpecialistKeepTheirMark) {
    std::string key;
    while (key.size() < 20'000) key += "secret " + std::to_string(key.size());
    for (const auto& secret : {std::string("pa55"), key}) {
        supported.board.copy({.text = secret, .secret = true});
        pass(1s);
        EXPECT_FALSE(specialist.board.paste().text);
    }
    for (const auto& secret : {std::string("word"), key}) {
        specialist.board.copy({.text = secret, .secret = true});
        ASSERT_TRUE(until([&] { return supported.board.paste().text == secret; }));
        EXPECT_TRUE(supported.board.paste().secret);
    }
    {
        const std::lock_guard guard(supported.board.lock);
        supported.board.content = {};  // its time there is over
    }
    specialist.board.copy({.text = key, .secret = true});
    ASSERT_TRUE(until([&] { return supported.board.paste().text == key; }));
    specialist.board.copy({.text = "text"});
    ASSERT_TRUE(until([&] { return supported.board.paste().text == "text"; }));
    EXPECT_FALSE(supported.board.paste().secret);
}

TEST_F(SyncTest, WhatLayThereBeforeStays) {
    const auto begin_again = [&] {
        supported.begin_again();
        pass(300ms);
    };
    supported.board.copy({.text = "secret"});
    ASSERT_TRUE(until([&] { return specialist.board.paste().text == "secret"; }));
    specialist.board.copy({.text = "old"});
    ASSERT_TRUE(until([&] { return supported.board.paste().text == "old"; }));
    supported.connected = false;
    supported.board.copy({.text = "secret"});
    pass(1s);
    supported.connected = true;
    begin_again();
    pass(1s);
    EXPECT_EQ(specialist.board.paste().text, "old");

    supported.board.copy({.text = "secret"});  // anew
    EXPECT_TRUE(until([&] { return specialist.board.paste().text == "secret"; }));

    // A session that comes back is no new one.
    supported.connected = false;
    supported.board.copy({.text = "meanwhile"});
    pass(1s);
    supported.connected = true;
    EXPECT_TRUE(until([&] { return specialist.board.paste().text == "meanwhile"; }));

    // Somebody else comes to the screen.
    test::ScratchDir machine;
    const test::ScratchVariable root("QZ_PLATFORM_ROOT", machine.path());
    platform::Session next{.user = getuid(), .logon = 99, .environment = {{"DISPLAY", ":77"}}};
    ASSERT_TRUE(platform::set_sessions({&next, 1}));
    supported.board.copy({.text = "theirs"});
    pass(1s);
    EXPECT_EQ(specialist.board.paste().text, "meanwhile");
    supported.board.copy({.text = "shown"});
    EXPECT_TRUE(until([&] { return specialist.board.paste().text == "shown"; }));

    // A session that begins while somebody has left for the sign-in screen
    supported.connected = false;
    supported.board.copy({.text = "left"});
    const platform::Session sign_in{.id = 2, .user = {}, .environment = {}};
    ASSERT_TRUE(platform::set_sessions({&sign_in, 1}));
    supported.connected = true;
    begin_again();
    ASSERT_TRUE(platform::set_sessions({&next, 1}));
    pass(1s);
    EXPECT_EQ(specialist.board.paste().text, "shown");
}

TEST_F(SyncTest, LongTextsArriveWholeAlthoughPiecesGetLost) {
    lose_every = 7;
    std::string text;
    while (text.size() < 200'000) text += "строка " + std::to_string(text.size()) + "\n";
    text += "end";
    specialist.board.copy({.text = text});
    ASSERT_TRUE(until([&] { return supported.board.paste().text == text; }));
    EXPECT_LE(specialist.largest_turn, 24u);
    pass(2s);
    const auto sent = specialist.sent;
    pass(1s);
    EXPECT_EQ(specialist.sent, sent) << "all was acknowledged";
}

TEST_F(SyncTest, ASilentRoadMakesNoOlderPeer) {
    test::write_text(supported.folder / "letter", "text");
    for (const Copy& copied : {Copy{.text = std::string(20'000, 'a')},
                               {.files = {{supported.folder / "letter"}}},
                               {.image = Bytes(5000, 1)}}) {
        supported.heard = Clock::now();
        supported.board.copy(copied);
        const auto silent_for_long = [&] {
            supported.away = elapsed(*supported.heard) > 5s;
            return elapsed(*supported.heard) > 8s;
        };
        ASSERT_TRUE(until(silent_for_long, nobody));
        supported.away = false;
        supported.heard.reset();
        EXPECT_TRUE(until([&] {
            const auto there = specialist.board.paste();
            return there.text == copied.text && there.image == copied.image &&
                   (copied.files ? has_files(specialist, {"letter"}) : !there.files);
        })) << (copied.text    ? "text"
                : copied.image ? "image"
                               : "file");
    }
    EXPECT_THAT(supported.told, IsEmpty());
}

TEST_F(SyncTest, AnOlderPeerGetsTheBeginningOfALongText) {
    const std::string text(20'000, 'a');
    supported.board.copy({.text = text});
    proto::TextAssembly old;
    std::optional<std::string> got;
    std::size_t asked = 0;
    const auto old_peer = [&](ByteView payload) {
        if (proto::parse_clip_text2(payload))
            ++asked;
        else if (auto whole = old.push(payload))
            got = whole;
    };
    const auto has_come = [&] { return got.has_value(); };
    ASSERT_TRUE(until(has_come, old_peer));
    EXPECT_EQ(got, text.substr(0, 8000));
    EXPECT_EQ(asked, 5u);
    EXPECT_THAT(supported.told, ElementsAre("Буфер: передано только начало текста"));
    got.reset();
    supported.board.copy({.text = text + "b"});
    EXPECT_TRUE(until(has_come, old_peer));
    EXPECT_EQ(asked, 5u) << "it isn't asked again";
}

TEST_F(SyncTest, ImagesGoAFewPartsAtATime) {
    Bytes image(300'000);
    for (std::size_t i = 0; i < image.size(); ++i) image[i] = i * 2654435761u >> 24;
    supported.board.copy({.image = image});
    ASSERT_TRUE(until([&] { return supported.out.empty() && supported.sent > 0; }));
    EXPECT_FALSE(specialist.board.paste().image);
    supported.room = 5;  // the relay's queue fills up
    ASSERT_TRUE(until([&] { return specialist.board.paste().image == image; }));
    EXPECT_LE(supported.largest_turn, 128u);
    pass(2s);
    EXPECT_EQ(supported.sent, 300u);
    EXPECT_LE(specialist.sent, 50u) << "answers";
    EXPECT_THAT(supported.log, ElementsAre("Буфер обмена: изображение отправлено специалисту"));
}

TEST_F(SyncTest, AnImageArrivesOnceThoughPartsGetLost) {
    supported.loss = 0.01;
    for (const auto& [every, size] : {std::pair(0, 100'000), {3, 100'000}, {0, 81'000}, {0, 900}}) {
        lose_every = every;
        Bytes image(size, std::uint8_t(every));
        supported.board.copy({.image = image});
        const auto before = specialist.board.changes;
        ASSERT_TRUE(until([&] { return specialist.board.paste().image == image; }));
        pass(2s);
        EXPECT_EQ(specialist.board.changes, before + 1);
    }
}

TEST_F(SyncTest, AnImageCountsAsSentWhenThePeerHasIt) {
    const auto said = [&](bool sent) {
        return std::ranges::count(supported.log, sent ? "Буфер обмена: изображение отправлено специалисту"
                                                      : "Буфер обмена: изображение не ушло в канал");
    };
    supported.loss = 0.01;
    lose_every = 3;
    supported.board.copy({.image = Bytes(200'000, 1)});
    ASSERT_TRUE(until([&] { return supported.sent > 100; }));
    EXPECT_EQ(said(true), 0);
    ASSERT_TRUE(until([&] { return said(true) == 1; }));
    EXPECT_TRUE(specialist.exchange.image_parts.answer()->bitmap.empty());

    // An older one doesn't say what it has. The more gets lost, the more often everything goes out.
    for (const auto& [loss, times] : {std::pair(0., 1), {0.01, 3}, {0.2, 6}}) {
        supported.loss = loss;
        supported.board.copy({.image = Bytes(100'000, std::uint8_t(times))});
        const auto before = supported.sent;
        const auto already = said(true);
        ASSERT_TRUE(until([&] { return said(true) > already; }, nobody));
        EXPECT_EQ((supported.sent - before) / 100, times) << loss;
    }
    EXPECT_EQ(said(false), 0);
}

TEST_F(SyncTest, CopiedFilesArePastedAtTheOtherEndByThoseWhoMayHaveThem) {
    const auto& folder = supported.folder;
    const std::string content(100'000, 'x');
    test::write_text(folder / "a/привет.txt", content);
    test::write_text(folder / "b", "b");
    test::write_text(folder / "empty", "");
    const std::vector<std::string> paths{folder / "empty", folder / "missing", folder / "a/привет.txt", folder / "b"};
    supported.rights |= proto::policy::no_files_out;
    supported.board.copy({.text = "text", .files = paths});
    ASSERT_TRUE(until([&] { return specialist.board.paste().text == "text"; }));
    pass(1s);
    EXPECT_EQ(supported.sent, 1u);

    supported.rights = 15;
    pass(200ms);
    lose_every = 9;
    supported.board.copy({.files = paths});
    ASSERT_TRUE(until([&] { return specialist.board.paste().files.has_value(); }));
    const auto arrived = *specialist.board.paste().files;
    EXPECT_TRUE(has_files(specialist, {"привет.txt", "b"}));
    EXPECT_EQ(test::read_text(arrived[0]), content);
    EXPECT_THAT(supported.log, ElementsAre("Буфер обмена: текст отправлен специалисту",
                                           "Буфер обмена: файл привет.txt, 100000 байт отправлен специалисту",
                                           "Буфер обмена: файл b, 1 байт отправлен специалисту"));
    pass(1s);
    lose_every = 0;
    EXPECT_EQ(specialist.sent, 0u) << "they are not offered in return";

    // The other way
    specialist.board.copy({.files = {{folder / "b"}}});
    ASSERT_TRUE(until([&] { return supported.board.paste().files != paths; }));
    EXPECT_TRUE(has_files(supported, {"b"}));
    EXPECT_FALSE(specialist.sync.accept(specialist.peer(), Files{std::vector<std::string>(21, "/a")}, 1));
    const auto takes_files = [&] {
        const auto from = specialist.peer();
        return specialist.sync.accept(from, Files{{"/a"}}, specialist.sync.begins(from));
    };
    EXPECT_TRUE(takes_files());
    specialist.files_allowed = false;
    EXPECT_FALSE(takes_files());
}

TEST_F(SyncTest, WhatIsOnItsWayGoesOnWhenThereIsARoadAgain) {
    const std::string content(300'000, 'x');
    test::write_text(supported.folder / "report", content);
    for (const Copy& copied : {Copy{.image = Bytes(300'000, 1)}, {.files = {{supported.folder / "report"}}}}) {
        supported.board.copy(copied);
        const auto before = supported.sent;
        ASSERT_TRUE(until([&] { return supported.sent > before + 60; }));
        supported.away = true;
        supported.connected = false;
        supported.out.clear();
        for (int i = 0; i < 30; ++i) {
            advance_clock(1s);
            supported.step();
        }
        supported.away = false;
        supported.connected = true;
        EXPECT_TRUE(until([&] {
            const auto there = specialist.board.paste();
            return there.image == copied.image && (there.image || has_files(specialist, {"report"}));
        }));
    }
    EXPECT_EQ(test::read_text(arrived(specialist, "report")), content);
    EXPECT_THAT(supported.told, IsEmpty());
}

TEST_F(SyncTest, WhatWasOnItsWayGoesAgainOnceTheSessionComesBack) {
    const Copy copied{.image = Bytes(300'000, 1)};
    supported.room = 1;
    supported.board.copy(copied);
    ASSERT_TRUE(until([&] { return supported.sent > 60; }));
    const auto left = supported.exchange.left();
    supported.begin_again(left);
    supported.room = 1000;
    EXPECT_TRUE(until([&] { return specialist.board.paste().image == copied.image; }));
    pass(1s);
    const auto sent = supported.sent;
    pass(1s);
    EXPECT_EQ(supported.sent, sent);
}

TEST_F(SyncTest, CopiedFilesDoNotDependOnWhoElseGetsThem) {
    const std::string content(200'000, 'x');
    lose_every = 9;
    for (const bool from_the_start : {true, false}) {
        const auto name = from_the_start ? "a" : "b";
        test::write_text(supported.folder / name, content);
        supported.bystander_rights = from_the_start ? 15 : proto::policy::view;
        pass(300ms);
        supported.board.copy({.files = {{supported.folder / name}}});
        if (!from_the_start) {
            ASSERT_TRUE(until([&] { return supported.exchange.files_out.has_value(); }));
            pass(200ms);
            supported.bystander_rights = 15;
        }
        EXPECT_TRUE(until([&] { return has_files(specialist, {name}); })) << name;
        EXPECT_EQ(test::read_text(arrived(specialist, name)), content);
        pass(12s);  // nothing reaches the other one
    }
    EXPECT_THAT(supported.told, ElementsAre("Буфер: файл a не отправлен"));
}

TEST_F(SyncTest, CopiedFilesComeToOneWindowOfASpecialist) {
    test::write_text(supported.folder / "a", "content");
    supported.beside = true;
    supported.board.copy({.files = {{supported.folder / "a"}}});
    pass(1s);
    EXPECT_EQ(supported.sent, 1u) << "that something newer lies there";
    supported.board.copy({.text = "text"});
    EXPECT_TRUE(until([&] { return specialist.board.paste().text == "text"; }));
}

TEST_F(SyncTest, CopiedFilesWaitOnlyForThoseBeforeThemOnTheSameRoad) {
    for (const char* name : {"a", "b", "c"}) test::write_text(supported.folder / name, name);
    const auto copy = [&](const char* name, Clock::duration limit = 1s) {
        supported.board.copy({.files = {{supported.folder / name}}});
        const auto end = Clock::now() + limit;
        return until([&] { return has_files(specialist, {name}) || Clock::now() > end; }) &&
               has_files(specialist, {name});
    };
    supported.bystander_rights = 15;
    pass(300ms);
    EXPECT_TRUE(copy("a"));  // which never reaches the other one
    EXPECT_TRUE(copy("b"));
    supported.gets_file = true;
    EXPECT_FALSE(copy("c", 3s));
    supported.gets_file = false;
    EXPECT_TRUE(until([&] { return specialist.board.paste().files->front().ends_with("c"); }));
}

TEST_F(SyncTest, WhatOvertookFilesDoesNotComeAgainOnceTheyAreThere) {
    test::write_text(specialist.folder / "film", std::string(100'000, 'x'));
    specialist.room = 1;
    specialist.board.copy({.files = {{specialist.folder / "film"}}});
    ASSERT_TRUE(until([&] { return specialist.sent > 20; }));
    specialist.board.copy({.text = "his"});
    ASSERT_TRUE(until([&] { return supported.board.paste().text == "his"; }));
    const auto changes = supported.board.changes;
    ASSERT_TRUE(until([&] { return !specialist.exchange.files_out; }));
    pass(1s);
    EXPECT_FALSE(arrived(supported, "film").empty());
    EXPECT_EQ(supported.board.changes, changes) << "it would replace what she copies at that moment";
}

TEST_F(SyncTest, WhatIsCopiedAfterFilesGoesOnce) {
    for (auto pause = 0ms; pause < 400ms; pause += 50ms) {
        const auto number = std::to_string(pause.count());
        test::write_text(supported.folder / number, "x");
        supported.board.copy({.files = {{supported.folder / number}}});
        ASSERT_TRUE(until([&] { return has_files(specialist, {number}); }));
        supported.board.copy({.text = "hers " + number});
        ASSERT_TRUE(until([&] { return specialist.board.paste().text == "hers " + number; }));
        pass(pause);
        specialist.board.copy({.text = "his " + number});
        pass(1s);
        EXPECT_EQ(specialist.board.paste().text, "his " + number);
    }
}

TEST_F(SyncTest, NewlyCopiedFilesEndThoseOnTheirWay) {
    test::write_text(supported.folder / "film", std::string(1'000'000, 'x'));
    test::write_text(supported.folder / "small", "x");
    supported.room = 1;
    const std::vector<std::string> film{supported.folder / "film"};
    for (int i = 0; i < 2; ++i) {  // the same ones once more don't
        supported.board.copy({.files = film});
        pass(1s);
    }
    EXPECT_THAT(supported.told, IsEmpty());
    supported.board.copy({.files = {{supported.folder / "small"}}});
    pass(2s);
    EXPECT_TRUE(has_files(specialist, {"small"}));
    EXPECT_THAT(supported.told, ElementsAre("Буфер: файл film не отправлен"));
}

TEST_F(SyncTest, FilesForOnePcArriveThereAlsoWhileTheSpecialistCopiesOthersForTheNext) {
    test::write_text(specialist.folder / "film", std::string(300'000, 'x'));
    test::write_text(specialist.folder / "letter", "x");
    specialist.room = 1;
    specialist.board.copy({.files = {{specialist.folder / "film"}}});
    ASSERT_TRUE(until([&] { return specialist.sent > 60; }));
    specialist.viewed = false;
    specialist.board.copy({.files = {{specialist.folder / "letter"}}});
    pass(500ms);
    specialist.viewed = true;
    ASSERT_TRUE(until([&] { return has_files(supported, {"film"}); }));
    EXPECT_TRUE(until([&] { return has_files(supported, {"letter"}); }));
    EXPECT_THAT(specialist.told, IsEmpty());
}

TEST_F(SyncTest, TellsWhichCopiedFilesCannotGo) {
    test::write_text(supported.folder / "empty", "");
    test::write_text(supported.folder / "letter", "x");
    const auto why = "Буфер: файл empty не отправлен: файл пустой или больше 2 ГБ";
    supported.board.copy({.text = "before"});
    ASSERT_TRUE(until([&] { return specialist.board.paste().text.has_value(); }));
    supported.board.copy({.files = {{supported.folder / "empty"}}});
    pass(1s);
    EXPECT_THAT(supported.told, ElementsAre(why));
    supported.room = 0;
    supported.board.copy({.files = {{supported.folder / "empty", supported.folder / "letter"}}});
    pass(500ms);
    supported.room = 1000;
    EXPECT_TRUE(until([&] { return has_files(specialist, {"letter"}); }));
    EXPECT_THAT(supported.told, ElementsAre(why, why));
}

TEST_F(SyncTest, TellsWhenOnlyAPartOfACopyGoes) {
    std::string text;
    while (text.size() <= 1'048'576) text += "строка\n";
    specialist.board.copy({.text = text + "end"});
    ASSERT_TRUE(until([&] { return supported.board.paste().text.has_value(); }));
    EXPECT_TRUE(text.starts_with(*supported.board.paste().text));
    EXPECT_THAT(specialist.told, ElementsAre("Буфер: передано только начало текста"));

    std::vector<std::string> files;
    for (int i = 0; i < 21; ++i) test::write_text(files.emplace_back(specialist.folder / std::to_string(i)), "x");
    specialist.board.copy({.files = files});
    ASSERT_TRUE(until([&] { return supported.board.paste().files.has_value(); }));
    EXPECT_EQ(supported.board.paste().files->size(), 20u);
    EXPECT_EQ(specialist.told.back(), "Буфер: отправляются только первые 20 файлов");

    specialist.told.clear();
    for (int i = 0; i < 2; ++i) {
        specialist.board.copy({.image = Bytes()});
        pass(500ms);
    }
    EXPECT_THAT(specialist.told, ElementsAre("Буфер: изображение слишком большое и не отправлено",
                                             "Буфер: изображение слишком большое и не отправлено"));
}

TEST_F(SyncTest, KeepsToWhatTheOwnerAllows) {
    supported.board.copy({.text = "one"});
    ASSERT_TRUE(until([&] { return specialist.board.paste().text == "one"; }));
    supported.board.copy({.text = "two"});
    ASSERT_TRUE(until([&] { return specialist.board.paste().text == "two"; }));
    EXPECT_THAT(supported.bystander_log,
                ElementsAre("Отказ по политике: Буфер обмена на этом ПК запрещён его владельцем"));
    supported.rights = proto::policy::view;
    supported.board.copy({.text = "secret"});
    pass(1s);
    EXPECT_EQ(specialist.board.paste().text, "two");

    specialist.sync.to_viewed = false;
    specialist.board.copy({.text = "mine"});
    pass(1s);
    EXPECT_EQ(specialist.sent, 0u);
    specialist.sync.to_viewed = true;
    EXPECT_TRUE(until([&] { return specialist.sent > 0; }));
}

TEST_F(SyncTest, WhatTheSpecialistNoLongerSharesStopsOnItsWay) {
    specialist.board.copy({.image = Bytes(300'000, 1)});
    ASSERT_TRUE(until([&] { return specialist.sent > 20; }));
    specialist.sync.to_viewed = false;
    pass(5s);
    EXPECT_FALSE(supported.board.paste().image);
}

TEST_F(SyncTest, CopiedFilesAreNoPartOfThoseThatStoppedOnTheirWay) {
    test::write_text(specialist.folder / "letter", "x");
    test::write_text(specialist.folder / "film", std::string(300'000, 'x'));
    test::write_text(specialist.folder / "next", "x");
    specialist.room = 1;
    specialist.board.copy({.files = {{specialist.folder / "letter", specialist.folder / "film"}}});
    ASSERT_TRUE(until([&] { return specialist.sent > 60; }));
    specialist.sync.to_viewed = false;
    pass(15s);
    specialist.sync.to_viewed = true;
    supported.board.copy({.text = "hers"});
    ASSERT_TRUE(until([&] { return specialist.board.paste().text == "hers"; }));
    specialist.board.copy({.files = {{specialist.folder / "next"}}});
    EXPECT_TRUE(until([&] { return has_files(supported, {"next"}); }));
}

TEST_F(SyncTest, AValueIsWrittenOnlyWhileItsSessionLasts) {
    for (const bool away : {false, true}) {  // its road comes back
        specialist.board.copy({.text = away ? "in time" : "late"});
        ASSERT_TRUE(until([&, before = specialist.sent] { return specialist.sent > before; }));
        supported.connected = false;  // right after it came
        supported.away = away;
        pass(1s);
        EXPECT_EQ(supported.board.paste().text.has_value(), away);
        supported.connected = true;
        supported.away = false;
        pass(1s);
        EXPECT_EQ(supported.board.paste().text.has_value(), away);
    }
    supported.connected = false;  // files are whole a moment after they came
    supported.away = true;
    const auto from = supported.peer();
    EXPECT_TRUE(supported.sync.accept(from, Text{"whole"}, supported.sync.begins(from)));
    EXPECT_TRUE(until([&] { return supported.board.paste().text == "whole"; }));
}

TEST_F(SyncTest, WhatIsCopiedWhileAnotherRoadIsSearchedGoesOutOnThat) {
    supported.bystander_rights = 15;  // somebody else gets it at once
    supported.connected = false;
    supported.away = true;
    for (const auto* text : {"one", "two"}) {
        supported.board.copy({.text = text});
        pass(500ms);
    }
    EXPECT_FALSE(specialist.board.paste().text);
    supported.connected = true;
    supported.away = false;
    EXPECT_TRUE(until([&] { return specialist.board.paste().text == "two"; }));
    EXPECT_EQ(supported.sent, 1u);
}

TEST_F(SyncTest, WhatIsCopiedWhileTheSpecialistIsNotInYetGoesOutAfterwards) {
    specialist.connected = false;
    specialist.board.copy({.text = "his next password"});
    pass(500ms);
    EXPECT_FALSE(supported.board.paste().text);
    specialist.connected = true;
    EXPECT_TRUE(until([&] { return supported.board.paste().text.has_value(); }));
}

TEST_F(SyncTest, TellsWhatItDoesNotTake) {
    for (const auto& part : proto::text_parts(1, std::string_view("a\0b", 3))) supported.take(Channel::clipboard, part);
    supported.take(Channel::clipboard, proto::image_part(1, 0, Bytes(39)));
    EXPECT_THAT(supported.told, ElementsAre("Буфер: текст не принят", "Буфер: изображение не принято"));
}

}  // namespace
}  // namespace qz::clip
