/*
 * Runs single steps of an installation against scratch folders: replacing trust files and putting
 * them back, refusing to go to an older version, moving aside what blocks a program's name, and
 * finding the window that asked for the installation. In the trust file tests one Transaction
 * links the writing with the restoring, so both calls need the same one. The window test plays the
 * window with its own process and changes the sessions step by step, so the order of its lines
 * matters.
 */
#include <gmock/gmock.h>
#include <trust/built_in.h>
#include <unistd.h>

#include "lifecycle/install/guards.h"
#include "lifecycle/install/initial_window.h"
#include "lifecycle/install/trust_files.h"
#include "support/logind.h"
#include "support/scratch.h"

using namespace testing;
namespace qz::install {
namespace {

std::string why(const auto& result) { return result ? "" : result.error().text; }

TEST(TrustFiles, AreReplacedOnlyWhenAskedForAndComeBackWhenTheInstallationIsUndone) {
    const test::ScratchDir state;
    const auto read = [&](const char* name) { return test::read_text(state / name); };
    const std::string key(as_text(trust::server_signing_key));
    test::write_text(state / "server.ed25519.pub", "the old one");
    test::write_text(state / "update-client-proven.bin", "signed with it");

    // A key that differs is refused unless replacing was asked for. After the replacement the
    // strict check passes too, as the files are then the built-in ones.
    EXPECT_THAT(why(check_trust_files(state.path(), false)), HasSubstr("server.ed25519.pub: ключ доверия отличается"));
    EXPECT_TRUE(check_trust_files(state.path(), true));
    Transaction installation{.state_dir = state.path()};
    ASSERT_TRUE(write_trust_files(installation));
    EXPECT_EQ(read("server.ed25519.pub"), key);
    EXPECT_EQ(read("relay.cert.der"), as_text(trust::relay_certificate));
    // What was signed with the old key goes together with it, and comes back with it below.
    EXPECT_EQ(read("update-client-proven.bin"), "");
    EXPECT_TRUE(check_trust_files(state.path(), false));
    EXPECT_THAT(test::names_in(state.path()), Contains(StartsWith("server.ed25519.pub.rotated-")));

    ASSERT_TRUE(restore_trust_files(installation));
    EXPECT_EQ(read("server.ed25519.pub"), "the old one");
    EXPECT_EQ(read("update-client-proven.bin"), "signed with it");

    ASSERT_TRUE(write_trust_files(installation));
    // Its journal has another `created` than the first installation, so restoring succeeds and
    // changes nothing. The first one can still be undone afterwards.
    Transaction later{.state_dir = state.path(), .journal = {.created = 7}};
    ASSERT_TRUE(restore_trust_files(later));
    EXPECT_EQ(read("server.ed25519.pub"), key) << "that one replaced nothing";
    ASSERT_TRUE(restore_trust_files(installation)) << "as after it was killed";
    EXPECT_EQ(read("server.ed25519.pub"), "the old one");
}

TEST(TrustFiles, TheOldServiceGetsItsKeyBackInTheFormThatItKnows) {
    const test::ScratchDir state;
    Transaction installation{.state_dir = state.path()};
    // write_trust_files keeps a copy of device.key, so "old" has to be there before it. The last
    // line stands for the new service, which rewrites the key in its own form.
    const auto install = [&] {
        test::write_text(state / "device.key", "old");
        EXPECT_TRUE(write_trust_files(installation));
        test::write_text(state / "device.key", "new form");
    };
    install();
    ASSERT_TRUE(restore_trust_files(installation));
    EXPECT_EQ(test::read_text(state / "device.key"), "old");
    install();
    // Without the copy restoring still succeeds, and the key stays as the new service left it.
    forget_old_key(state.path());
    ASSERT_TRUE(restore_trust_files(installation));
    EXPECT_EQ(test::read_text(state / "device.key"), "new form") << "it has proven itself";
}

TEST(Guards, NobodyIsLedBackToAnOlderVersion) {
    using Facts = records::InstallJournal::Facts;
    const test::ScratchDir folder;
    const auto refusal = [&](const std::optional<Facts>& facts) { return why(refuse_downgrade(folder.path(), facts)); };
    // What `facts` say is installed is compared for service and window separately, and the texts
    // of the refusals tell which one was too new.
    const Facts older{.service_version = "0.71b9", .window_version = "0.72a23", .window_role = "client"};
    EXPECT_EQ(refusal({}), "");
    EXPECT_EQ(refusal(older), "");
    // A plain 0.72 is refused, while 0.72a24 passes as a service version in the next line: a
    // release without a suffix ranks above its own "a" versions.
    EXPECT_THAT(refusal(Facts{.service_version = "0.72", .window_version = "0.72a23"}), HasSubstr("хранит службы"));
    EXPECT_THAT(refusal(Facts{.service_version = "0.72a24", .window_version = "0.72a25"}), HasSubstr("хранит окна"));
    // The specialist's program has versions of its own.
    EXPECT_EQ(refusal(Facts{.service_version = "0.72a24", .window_version = "0.74a16", .window_role = "admin"}), "");

    // Now a program is there whose version can't be read. Without facts that is a refusal, unlike
    // the empty folder above; with facts, they decide.
    test::write_text(folder / "q-service", "cut off");
    EXPECT_THAT(refusal({}), HasSubstr("версия установленного образа службы не доказана"));
    EXPECT_EQ(refusal(older), "") << "it can be repaired";
}

TEST(Guards, WhatCantBeAProgramMakesRoom) {
    const test::ScratchDir folder;
    // Writing a file below these names turns the names themselves into folders, and a folder can't
    // be a program or a lock file.
    for (const char* name : {"q-service", ".qz-install.lock"}) test::write_text(folder / name / "in the way", "");
    test::write_text(folder / "q-service-manager", "program");
    move_squatters_aside(folder.path(), platform::hold_folder(folder.path()).value());
    // Only the folders are renamed; the plain file keeps its name. It comes before the renamed
    // q-service because "-" sorts before ".".
    EXPECT_THAT(test::names_in(folder.path()), ElementsAre(StartsWith(".qz-install.lock.untrusted-"),
                                                           "q-service-manager", StartsWith("q-service.untrusted-")));
}

TEST(InitialWindow, ProvesItselfByItsTicket) {
    const test::ScratchDir pc;
    const test::ScratchVariable root("QZ_PLATFORM_ROOT", pc.path());
    Loop loop;
    const auto refusal = [&](const std::string& ticket) { return why(find_initial_window(loop, ticket)); };
    const auto self = platform::Process::hold(getpid()).value();
    // A ticket is the process number, the time when that process started, and 32 characters of
    // nonce, joined by "-".
    const std::string nonce(32, '7'), id = std::to_string(self.id()),
                                      started = std::to_string(self.started().value().count());
    // Each of these breaks the form in one place, such as a missing part, a process number of 0, a
    // nonce of 33 characters or one in capitals. They are refused before any process is looked at.
    for (const auto& wrong : {std::string(), id + "-" + started, "0-" + started + "-" + nonce, id + "-0-" + nonce,
                              id + "-" + started + "-" + std::string(32, '0'), id + "-" + started + "-" + nonce + "7",
                              id + "-" + started + "-" + std::string(32, 'A')})
        EXPECT_EQ(refusal(wrong), "неверный адрес initial relaunch") << wrong;
    // The form is right, but this process didn't start at 1. The start time keeps a number that
    // was given out again from passing for the window.
    EXPECT_EQ(refusal(id + "-1-" + nonce), "initial relaunch относится к завершённому или другому процессу");
    const auto ticket = id + "-" + started + "-" + nonce;
    // Now the ticket is right, but nobody has opened the pipe that is named after it.
    EXPECT_THAT(refusal(ticket), StartsWith("подключение к каналу initial relaunch: "));
    const auto pipe =
        platform::PipeServer::open(loop, "QZandrel-initial-relaunch-" + ticket, platform::PipeUsers::administrators);
    ASSERT_TRUE(pipe);
    // The session belongs to the user who runs the test, as the window's process does.
    const platform::Session session{.id = 1, .user = geteuid(), .logon = 5, .environment = {{"DISPLAY", ":5"}}};
    ASSERT_TRUE(platform::set_sessions(std::array{session}));
    const auto window = find_initial_window(loop, ticket);
    ASSERT_TRUE(window) << window.error().text;
    EXPECT_TRUE(window->confirm());
    // Process and pipe are still there, so confirm() must look at the sessions anew each time
    // instead of keeping its first answer.
    ASSERT_TRUE(platform::set_sessions({}));
    EXPECT_FALSE(window->confirm()) << "its person has gone";

    // Before the first installation no service manager tells who is there.
    platform::forget_sessions();
    test::Logind logind;
    logind.sign_in("9", geteuid(), "anna");
    EXPECT_EQ(find_initial_window(loop, ticket).value().target.identity.session, 9u);
}

}  // namespace
}  // namespace qz::install
