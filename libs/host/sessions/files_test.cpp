// Files in a session, as the programs at both ends see them.
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include "host/commands/commands.h"
#include "host/sessions/access.h"
#include "host/sessions/files.h"
#include "support/person.h"
#include "support/session.h"

namespace qz::host {
namespace {

using testing::ElementsAre;
using transfer::to_peer_path;
namespace policy = proto::policy;

struct FilesTest : test::TwoPcs<> {
    test::LanSession session = test::connect(specialist, pc);
    const std::string content = std::string(700'000, 'x');
    FilesTest() { test::sit_down(); }

    // A command of the program of the specialist, or of the person at the PC.
    void ask(auto wish) { ask(specialist, Role::Admin, specialist.admin, std::move(wish)); }
    void person_asks(auto wish) { ask(pc, Role::Client, pc.client, std::move(wish)); }
    template <class T>
    static void ask(test::Workplace& at, Role role, std::shared_ptr<Program> program, T wish) {
        const HostCmd cmd{
            .command = std::make_shared<ClientCommand>(std::move(wish)), .role = role, .program = std::move(program)};
        run(at.host, cmd, std::get<T>(*cmd.command));
    }
    std::filesystem::path file(const std::string& name) {
        test::write_text(machine / name, content);
        return machine / name;
    }
    // Whether the specialist has got a listing.
    bool listed() {
        for (const auto& event : test::sent_to(*specialist.admin))
            if (const auto* scoped = std::get_if<event::Scoped>(&event))
                if (std::holds_alternative<event::DiskList>(*scoped->event)) return true;
        return false;
    }
    // A file that isn't whole yet may have no name: but it is open.
    static bool arrives_in(const std::filesystem::path& folder) {
        std::error_code gone;
        return std::ranges::any_of(std::filesystem::directory_iterator("/proc/self/fd"), [&](const auto& open) {
            return read_symlink(open, gone).native().starts_with(folder.native() + "/");
        });
    }
    std::string received(test::Workplace& at, const std::string& name) {
        return test::read_text(at.folder / "incoming" / name);
    }
};

TEST_F(FilesTest, GoBothWays) {
    ask(command::SendFile{file("from specialist")});
    EXPECT_TRUE(until_told(*specialist.admin, "Файл ушёл: from specialist"));
    EXPECT_TRUE(received(pc, "from specialist") == content);
    EXPECT_TRUE(until_told(*pc.client, "Файл: "));

    person_asks(command::SendFile{file("from person")});
    EXPECT_TRUE(until_told(*pc.client, "Файл ушёл: from person"));
    EXPECT_TRUE(received(specialist, "from person") == content);

    person_asks(command::FileToSpecialist{"small", Bytes(5000, 's')});
    EXPECT_TRUE(until([&] { return received(specialist, "small").size() == 5000; }));
    pass(2s);
    EXPECT_TRUE(until_told(*pc.client, "Файл ушёл: small"));
}

TEST_F(FilesTest, ComeOnceToASpecialistWithTwoWindows) {
    test::connect(specialist, pc, false, "lan-2222222222222222");
    person_asks(command::FileToSpecialist{"small", Bytes(5000, 's')});
    EXPECT_TRUE(until_told(*pc.client, "Файл ушёл: small"));
    test::live(loop, 2s);
    EXPECT_EQ(received(specialist, "small").size(), 5000u);
    EXPECT_FALSE(exists(specialist.folder / "incoming/small-2"));
}

// Anybody on the PC can put something under its name there first.
TEST_F(FilesTest, AreNamedToThePersonAsTheyLieThere) {
    test::write_text(pc.folder / "incoming/bill.txt", "a trap");
    ask(command::SendFile{file("bill.txt")});
    EXPECT_TRUE(until_told(*pc.client, "Получен файл от специалиста: bill-2.txt"));
    EXPECT_TRUE(received(pc, "bill-2.txt") == content);
}

TEST_F(FilesTest, AreToldToWhomTheyCameFor) {
    constexpr std::uint32_t anna = 47111, boris = 47112;
    const auto other = test::connect_program(Role::Client, &pc.host.programs);
    pc.client->user = anna, other->user = boris;
    test::sit_down(anna);
    std::filesystem::resize_file(file("for Anna"), 8 << 20);
    ask(command::SendFile{machine / "for Anna"});
    ASSERT_TRUE(until([&] { return arrives_in(pc.folder / "incoming"); }));
    test::sit_down(boris);
    EXPECT_TRUE(until_told(*pc.client, "Получен файл от специалиста: for Anna"));
    EXPECT_THAT(test::texts_to(*other), testing::Not(testing::Contains(testing::HasSubstr("for Anna"))));
}

TEST_F(FilesTest, AnUploadIsToldToWhomItCameFor) {
    const auto other = test::connect_program(Role::Client, &pc.host.programs);
    other->user = 47112;
    other->at_screen = false;
    ask(command::DiskList{to_peer_path(machine.path())});
    ASSERT_TRUE(until([&] { return listed(); }));
    test::write_text(specialist.folder / "new", "x");
    std::filesystem::resize_file(specialist.folder / "new", 8 << 20);
    ask(command::Put{specialist.folder / "new", to_peer_path(machine.path())});
    ASSERT_TRUE(until([&] { return arrives_in(machine.path()); }));
    test::sit_down(other->user);
    other->at_screen = true;
    EXPECT_TRUE(until_told(*pc.client, "Файл не записался")) << "she has left";
    for (const auto& event : test::sent_to(*other)) EXPECT_FALSE(std::holds_alternative<event::FileProgress>(event));
}

TEST_F(FilesTest, SayNothingToThePersonButTheirName) {
    auto& road = session.viewer.path;
    road.send_channel(proto::Channel::legacy_files, proto::pack<proto::FileMsg>(proto::file::Offer{1, "bill", 10}));
    road.send_channel(proto::Channel::disk,
                      proto::pack<proto::DiskMsg>(proto::disk::Abort{"Ваш ПК заражён.\nПозвоните нам/bill"}));
    EXPECT_TRUE(until_told(*pc.client, "Передача отменена второй стороной: bill"));
}

TEST_F(FilesTest, AreFetchedAndLaidDownOnThePeersDisk) {
    const auto there = to_peer_path(machine.path());
    ask(command::Pull{to_peer_path(file("wanted"))});
    EXPECT_TRUE(until_told(*specialist.admin, "Файл: "));
    EXPECT_TRUE(received(specialist, "wanted") == content);
    // The next one is asked for before the PC has heard that this one is there.
    ask(command::Pull{to_peer_path(file("next"))});
    EXPECT_TRUE(until_told(*pc.client, "Файл ушёл: wanted"));
    EXPECT_TRUE(until_told(*pc.client, "Файл ушёл: next"));
    EXPECT_TRUE(received(specialist, "next") == content);
    ask(command::Pull{there + "\\missing"});
    EXPECT_TRUE(until_told(*specialist.admin, "Диск: это не файл"));

    const std::string small(30'000, 's');
    test::write_text(specialist.folder / "new", small);
    const command::Put put{specialist.folder / "new", there};
    ask(put);
    EXPECT_TRUE(until_told(*specialist.admin, "папка не открыта для записи"));
    ask(command::DiskList{there});
    EXPECT_TRUE(until([&] { return listed(); }));
    ask(put);
    ask(command::DiskList{there + "\\missing"});  // which does not end the upload
    EXPECT_TRUE(until_told(*specialist.admin, "Диск: папка не открылась"));
    EXPECT_TRUE(until([&] { return test::read_text(machine / "new") == small; }));
    pass(2s);
    EXPECT_TRUE(until_told(*specialist.admin, "Положен: new"));
}

TEST_F(FilesTest, ThatAreFetchedComeInTheirTurn) {
    std::filesystem::resize_file(file("sent"), 8 << 20);
    person_asks(command::SendFile{machine / "sent"});
    const std::vector<std::string> wanted = {"one", "two", "three", "four"};
    for (const auto& name : wanted) ask(command::Pull{to_peer_path(file(name))});
    const auto came = [&](const std::string& name) { return exists(specialist.folder / "incoming" / name); };
    EXPECT_TRUE(until([&] { return came("sent") && std::ranges::all_of(wanted, came); }));

    // The PC had heard of a wish, but there is no such file: it holds up no other.
    session.host.path.send_channel(proto::Channel::disk, *proto::disk_file2(proto::file2::Probe{{7}}));
    session.host.path.send_channel(proto::Channel::disk, proto::disk_fail("это не файл"));
    EXPECT_TRUE(until_told(*specialist.admin, "Диск: это не файл"));
    ask(command::Pull{to_peer_path(file("after"))});
    EXPECT_TRUE(test::live_until(loop, [&] { return came("after"); }, 10s, 10ms));

    // Older specialists ask for all at once, and for each until they hear of it.
    const std::vector<std::string> more = {"five", "six", "seven"};
    for (int i = 0; i < 2; ++i)
        for (const auto& name : more)
            session.viewer.path.send_channel(proto::Channel::disk, *proto::disk_pull(to_peer_path(file(name))));
    EXPECT_TRUE(until([&] { return std::ranges::all_of(more, came); }));
    EXPECT_EQ(test::names_in(specialist.folder / "incoming").size(), 9u) << "none came twice";
}

TEST_F(FilesTest, AreLaidDownAgainWhenAPeerThatConfirmsNothingHasDroppedThem) {
    ask(command::DiskList{to_peer_path(machine.path())});
    EXPECT_TRUE(until([&] { return listed(); }));
    session.viewer.guest.rights |= policy::no_files_out;  // confirmations are not heard
    test::write_text(specialist.folder / "new", "content");
    ask(command::Put{specialist.folder / "new", to_peer_path(machine.path())});
    const auto arrives = [&] {
        return test::live_until(loop, [&] { return test::read_text(machine / "new") == "content"; }, 10s, 10ms);
    };
    EXPECT_TRUE(arrives());
    std::filesystem::remove(machine / "new");
    EXPECT_TRUE(arrives());
    test::live(loop, 3s, 10ms);
    EXPECT_TRUE(until_told(*specialist.admin, "Положен: new"));
}

// On a direct road the question or the answer may get lost.
TEST_F(FilesTest, AQuestionAboutTheDiskIsAskedAgain) {
    auto& deaf = session.host.guest.restricted;
    deaf = true;
    ask(command::DiskList{""});
    settle(session.viewer);
    deaf = false;
    pass(2s);
    EXPECT_TRUE(until([&] { return listed(); }));
    deaf = true;
    ask(command::DiskRemove{"C:\\x"});
    for (int i = 0; i < 5; ++i) {
        settle(session.viewer);
        pass(2s);
    }
    EXPECT_TRUE(until_told(*specialist.admin, "Диск: нет ответа"));
}

TEST_F(FilesTest, AreOpenedWithTheRightsOfWhoNamedThem) {
    if (geteuid()) GTEST_SKIP() << "only root can act as others";
    constexpr std::uint32_t nobody = 65534;
    session.viewer.user = specialist.admin->user = pc.client->user = nobody;
    test::sit_down(nobody);
    chmod(machine.path().c_str(), 0755);
    const auto secret = file("secret");
    chmod(secret.c_str(), 0600);
    ask(command::SendFile{secret});
    EXPECT_TRUE(until_told(*specialist.admin, "Файл secret: отказано в доступе"));
    person_asks(command::SendFile{secret});
    EXPECT_TRUE(until_told(*pc.client, "Файл secret: отказано в доступе"));
    ask(command::Put{secret, "C:\\"});
    EXPECT_TRUE(until_told(*specialist.admin, "файл не открылся"));
    specialist.ask(specialist.admin, command::DropOpen{{"123456789"}, secret, {}});
    EXPECT_TRUE(until_told(*specialist.admin, "файл не открылся"));
}

TEST_F(FilesTest, AreNeverHandedOutToAnAddressAsIfItWereANumber) {
    specialist.ask(specialist.admin, command::DropOpen{{"192.168.1.20"}, file("plan"), {}});
    EXPECT_TRUE(until_told(*specialist.admin, "в списке есть не номер"));
}

// However the specialist came in.
TEST_F(FilesTest, OfThisPcAreThoseOfWhoeverIsAtTheScreen) {
    if (geteuid()) GTEST_SKIP() << "only root can act as others";
    constexpr std::uint32_t nobody = 65534;
    test::sit_down(nobody);
    chmod(machine.path().c_str(), 0755);
    const auto secret = file("secret"), home = machine / "home";
    chmod(secret.c_str(), 0600);
    std::filesystem::create_directory(home);
    ASSERT_EQ(chown(home.c_str(), nobody, nobody), 0);

    ask(command::Pull{to_peer_path(secret)});
    EXPECT_TRUE(until_told(*specialist.admin, "Диск: файл не открылся"));
    ask(command::DiskList{to_peer_path(machine.path())});
    EXPECT_TRUE(until([&] { return listed(); }));
    ask(command::DiskRemove{to_peer_path(secret)});
    EXPECT_TRUE(until_told(*specialist.admin, "Диск: файл не удалился"));
    ask(command::Put{secret, to_peer_path(home)});
    EXPECT_TRUE(until([&] { return exists(home / "secret"); }));
    struct stat laid_down;
    ASSERT_EQ(stat((home / "secret").c_str(), &laid_down), 0);
    EXPECT_EQ(laid_down.st_uid, nobody);

    test::leave_the_screen();
    ask(command::DiskList{to_peer_path(home)});
    EXPECT_TRUE(until_told(*specialist.admin, "нет активного сеанса"));
    ask(command::SendFile{secret});
    EXPECT_TRUE(until([&] { return received(pc, "secret") == content; })) << "what is only handed over needs nobody";
}

TEST_F(FilesTest, StopWhenTheRightIsTakenBack) {
    session.host.guest.rights = policy::view | policy::files | policy::no_files_out;
    person_asks(command::SendFile{file("kept")});
    EXPECT_TRUE(until_told(*pc.client, "Нет сеанса, принимающего файл"));

    test::write_text(machine / "large", std::string(8 << 20, 'x'));
    ask(command::SendFile{machine / "large"});
    const auto incoming = pc.folder / "incoming";
    EXPECT_TRUE(until([&] { return arrives_in(incoming); }));
    pc.host.files_allowed = false;
    EXPECT_TRUE(until_told(*specialist.admin, "Файл large: приём"));
    EXPECT_TRUE(until([&] { return !arrives_in(incoming); }));

    pc.host.files_allowed = true;
    ask(command::FileToSpecialist{"small", Bytes(700'000)});
    EXPECT_TRUE(until([&] { return arrives_in(incoming); }));
    pc.host.files_allowed = false;
    EXPECT_TRUE(until_told(*specialist.admin, "Файлы запрещены"));
    EXPECT_TRUE(until([&] { return !arrives_in(incoming) && !session.viewer.files.streaming(); }));

    pc.host.files_allowed = true;
    session.host.guest.rights = policy::view | policy::files;
    ask(command::Pull{to_peer_path(machine / "large")});
    EXPECT_TRUE(until([&] { return arrives_in(specialist.folder / "incoming"); }));
    session.host.guest.rights |= policy::no_files_out;
    EXPECT_TRUE(until_told(*specialist.admin, "Файл large: передача отменена"));
}

TEST_F(FilesTest, AreCancelledInWhateverSessionTheSpecialistLooksAt) {
    std::filesystem::resize_file(file("large"), 64 << 20);
    const auto arrives = [&] { return arrives_in(pc.folder / "incoming"); };
    ask(command::SendFile{machine / "large"});
    EXPECT_TRUE(until(arrives));
    test::connect(specialist, pc, false, "lan-2222222222222222");
    ask(command::SelectScope{"lan-2222222222222222"});
    ask(command::CancelSend{"large"});
    EXPECT_FALSE(session.viewer.files.sending());
    EXPECT_TRUE(until([&] { return !arrives(); }));
}

TEST_F(FilesTest, ThatStayBehindWhenTheSessionEndsAreTold) {
    std::filesystem::resize_file(file("large"), 64 << 20);
    std::filesystem::resize_file(file("other"), 64 << 20);
    ask(command::SendFile{machine / "large"});
    person_asks(command::SendFile{machine / "other"});
    EXPECT_TRUE(
        until([&] { return arrives_in(pc.folder / "incoming") && arrives_in(specialist.folder / "incoming"); }));
    ask(command::Hangup{session.viewer.session});
    EXPECT_TRUE(until([&] { return !pc.host.seats.incoming[0]; }));
    for (const auto& program : {specialist.admin, pc.client}) {
        const auto texts = test::texts_to(*program);
        for (const char* text : {"Файл large: сеанс закрыт", "Файл other: сеанс закрыт"})
            EXPECT_EQ(std::ranges::count(texts, text), 1) << testing::PrintToString(texts);
    }
}

TEST_F(FilesTest, OneThatThePeerStillReadsWhenTheSessionEndsIsToldToo) {
    std::filesystem::resize_file(file("huge"), 1900u << 20);
    ask(command::Pull{to_peer_path(machine / "huge")});
    test::live(loop, 300ms, 10ms);
    ask(command::Hangup{session.viewer.session});
    EXPECT_THAT(test::texts_to(*specialist.admin), testing::Contains("Файл huge: сеанс закрыт"));
}

TEST_F(FilesTest, TheEndOfARefusedOneIsAnswered) {
    session.host.guest.rights = policy::view;
    on_files(pc.host, session.host, proto::Channel::legacy_files, proto::pack<proto::FileMsg>(proto::file::End{7}));
    EXPECT_TRUE(until_told(*specialist.admin, "Файлы запрещены"));
    on_files(pc.host, session.host, proto::Channel::disk, proto::pack<proto::DiskMsg>(proto::disk::Done{}));
    EXPECT_TRUE(until_told(*specialist.admin, "запрещена его владельцем"));
}

TEST_F(FilesTest, AnUploadStopsToo) {
    ask(command::DiskList{to_peer_path(machine.path())});
    EXPECT_TRUE(until([&] { return listed(); }));
    test::write_text(specialist.folder / "new", "x");
    std::filesystem::resize_file(specialist.folder / "new", 64 << 20);
    const auto arrives = [&] { return arrives_in(machine.path()); };
    ask(command::Put{specialist.folder / "new", to_peer_path(machine.path())});
    EXPECT_TRUE(until(arrives));
    pc.host.files_allowed = false;
    EXPECT_TRUE(until_told(*specialist.admin, "приём файлов отозван"));
    EXPECT_TRUE(until([&] { return !arrives() && !session.viewer.files.streaming(); }));
    EXPECT_FALSE(exists(machine / "new"));
}

TEST_F(FilesTest, StopWhenTheOwnerWantsNoneOfThatSize) {
    std::filesystem::resize_file(file("large"), 64 << 20);
    ask(command::SendFile{machine / "large"});
    const auto incoming = pc.folder / "incoming";
    EXPECT_TRUE(until([&] { return arrives_in(incoming); }));
    pc.ask(pc.client, command::SetFileLimit{50});
    EXPECT_TRUE(until_told(*specialist.admin, "отозван сменой политики размера"));
    EXPECT_TRUE(until([&] { return !arrives_in(incoming); }));
}

}  // namespace
}  // namespace qz::host
