// Installing with the real programs, on a machine folder of its own.
#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sched.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/product.h"
#include "channel/endpoint.h"
#include "lifecycle/install/programs.h"
#include "lifecycle/install/recovery.h"
#include "lifecycle/install_seal.h"
#include "lifecycle/installation_gate.h"
#include "lifecycle/running_programs.h"
#include "lifecycle/system_files.h"
#include "platform/pipes.h"
#include "platform/processes.h"
#include "platform/program_version.h"
#include "platform/service_manager.h"
#include "records/install_journal.h"
#include "records/trusted_files.h"
#include "support/client.h"
#include "support/logind.h"
#include "support/servers.h"

using namespace testing;
using namespace qz;
using namespace qz::platform;

namespace {

using Phase = records::InstallJournal::Phase;
using Outcome = std::pair<int, std::string>;

const std::set<std::string> all_programs{".qz-install.lock", "q-clipboard-keeper", "q-service", "q-service-manager",
                                         "q-zandrel-client"};

struct Installer : Test {
    test::ScratchDir dir;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()}, state{"QZ_CLIENT_DIR", std::nullopt},
        display{"DISPLAY", std::nullopt}, control{"QZ_CONTROL_ADDR", "127.0.0.1:1"},
        lan_port{"QZ_LAN_PORT", std::to_string(test::free_port())};
    const Path programs = own_image().parent_path(), folder = setup::install_dir(), output = dir / "output";

    // Whoever runs this is root in a namespace of his own, and so is all that is installed here.
    static void SetUpTestSuite() {
        const auto user = geteuid(), group = getegid();
        if (user == 0) return;
        ASSERT_EQ(unshare(CLONE_NEWUSER), 0);
        test::write_text("/proc/self/setgroups", "deny");
        test::write_text("/proc/self/uid_map", fmt::format("0 {} 1", user));
        test::write_text("/proc/self/gid_map", fmt::format("0 {} 1", group));
    }
    void TearDown() override {
        // One may just be starting another.
        for (auto all = lifecycle::running_programs(); !all.empty(); all = lifecycle::running_programs())
            ASSERT_TRUE(lifecycle::end_programs(all, 20s));
        if (HasFailure()) std::cerr << test::read_text(default_state_dir() / "logs/q-service.log");
    }

    Child start_program(const Path& program, std::vector<std::string> arguments) {
        const Handle file(open(output.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
        return start({.program = program,
                      .arguments = std::move(arguments),
                      .environment = own_environment(),
                      .output = file.get()})
            .value();
    }
    Outcome run(const Path& program, std::vector<std::string> arguments) {
        auto child = start_program(program, std::move(arguments));
        EXPECT_TRUE(child.wait(120s));
        return {child.exit_code().value_or(-1), test::read_text(output)};
    }
    Outcome install() { return run(programs / "q-zandrel-client", {"--install-service"}); }

    // What the client carries, to be changed and installed by qz-installer.
    Path release() {
        const auto release = dir / "release";
        create_directories(release);
        for (const auto* name : {"q-service", "q-service-manager", "q-clipboard-keeper"})
            copy_file(programs.parent_path() / "carried" / name, release / name,
                      std::filesystem::copy_options::overwrite_existing);
        return release;
    }
    // Another one; `old` is its service.
    Path older_release() {
        const auto older = release();
        for (const auto* name : {"q-service", "q-service-manager"})
            test::write_text(older / name, test::read_text(older / name) + "old");
        old = test::read_text(older / "q-service");
        return older;
    }
    std::string old;
    // Its service ends at once.
    Path broken_release() {
        const auto broken = release();
        test::write_text(broken / "q-service", "#!/bin/sh\n[ \"$1\" = --version ] || exit 1\n");
        return broken;
    }
    // Its service finds no library.
    Path lacking_release() {
        const auto lacking = release();
        test::write_text(lacking / "q-service",
                         "#!/bin/sh\necho libgone.so.7: cannot open shared object file\nexit 127\n");
        return lacking;
    }
    Outcome install(const Path& release) { return run(programs / "qz-installer", {release}); }
    // With something that hinders it: shell commands.
    Outcome install_after(const std::string& commands) {
        return run("/usr/bin/unshare", {"--mount", "/bin/sh", "-c",
                                        fmt::format("set -e; cd '{}'; {}; exec '{}' '{}'", folder.native(), commands,
                                                    (programs / "qz-installer").native(), release().native())});
    }

    std::optional<records::InstallJournal> journal() {
        return records::read_install_journal(default_state_dir()).value_or(std::nullopt);
    }
    // Killed when it has come so far.
    void install_until(Phase phase) {
        const auto last = journal().value_or(records::InstallJournal()).nonce;
        auto installer = start_program(programs / "qz-installer", {release()});
        while (!installer.ended()) {
            const auto now = journal();
            if (now && now->nonce != last && now->phase >= phase) break;
        }
        end_at_once(installer);
    }
    // One service, and it is ready.
    bool works() {
        return test::soon([&] {
            const auto status = service_status("QService");
            const auto service = status && status->process ? Process::hold(status->process) : fail("");
            Loop loop;
            return service && service->runs(folder / "q-service") &&
                   connect_pipe(loop, lifecycle::barrier_pipe(service->id()), *service);
        });
    }
    // Without the old programs that are kept for a while beside a new release.
    std::set<std::string> installed() {
        auto names = test::names_in(folder);
        if (const auto last = journal(); last && last->phase == Phase::Committed)
            for (const auto& program : all_programs) names.erase(install::backup_name(*last, program));
        return names;
    }
    // This release over the older one.
    void renew() {
        ASSERT_EQ(install(older_release()), Outcome(0, ""));
        ASSERT_EQ(install(release()), Outcome(0, ""));
        ASSERT_TRUE(works());
    }
    static void end_at_once(const Process& program) {
        (void)program.kill();
        ASSERT_TRUE(program.wait(20s));
    }
    static void crash() { end_at_once(Process::hold(service_status("QService")->process).value()); }
    static void switch_off() { ASSERT_TRUE(lifecycle::end_programs(lifecycle::running_programs(), 20s)); }
    Child switch_on() { return start_program(folder / "q-service-manager", {}); }
    static bool is_reached() {
        return test::soon([] {
            Loop loop;
            return connect_pipe(loop, pipe_name()).has_value();
        });
    }
};

TEST_F(Installer, InstallsRepairsAndIsRemovedWhole) {
    const auto mask = umask(077);  // as on many a company's PCs
    ASSERT_EQ(install(), Outcome(0, ""));
    umask(mask);
    EXPECT_TRUE(works());
    EXPECT_EQ(installed(), all_programs);
    EXPECT_EQ(journal()->phase, Phase::Committed);
    const auto menu = lifecycle::place_of(lifecycle::SystemFile::client_menu);
    EXPECT_TRUE(exists(menu));
    EXPECT_EQ(status(menu.parent_path()).permissions(), std::filesystem::perms(0755)) << "people see it";
    const auto key = default_state_dir() / "device.key";
    ASSERT_TRUE(test::soon([&] { return exists(key); }));
    const auto identity = test::read_text(key);

    test::write_text(folder / "q-service-manager", "damaged");
    test::write_text(folder / "q-zandrel-client", "damaged");
    ASSERT_EQ(install(), Outcome(0, ""));
    EXPECT_TRUE(works());
    EXPECT_EQ(installed(), all_programs);
    EXPECT_EQ(test::read_text(key), identity);

    EXPECT_EQ(run(folder / "q-service", {"remove", "--quiet"}), Outcome(0, ""));
    EXPECT_THAT(installed(), IsEmpty());
    EXPECT_FALSE(journal()) << "or no older version could be installed any more";
    EXPECT_THAT(test::names_in(default_state_dir()), Not(Contains(StartsWith("device.key.rotated-"))));
    EXPECT_THAT(lifecycle::running_programs(), IsEmpty());
    for (const auto& entry : std::filesystem::recursive_directory_iterator(dir / "system"))
        EXPECT_TRUE(entry.is_directory()) << entry.path();
}

TEST_F(Installer, ANewServiceThatFailsGivesWayToTheOldOne) {
    const auto refused = install(broken_release());
    EXPECT_EQ(refused.first, 1);
    EXPECT_EQ(refused.second, "установка не завершена: новая служба не запустилась\n") << "people read this";
    EXPECT_THAT(installed(), ElementsAre(".qz-install.lock")) << "there was none before";
    EXPECT_FALSE(service_config("QService"));

    ASSERT_EQ(install(release()), Outcome(0, ""));
    ASSERT_TRUE(works());
    const auto before = test::read_text(folder / "q-service");
    EXPECT_EQ(install(broken_release()).first, 1);
    EXPECT_TRUE(works());
    EXPECT_EQ(test::read_text(folder / "q-service"), before);
    EXPECT_EQ(installed(), all_programs);
    EXPECT_EQ(journal()->phase, Phase::RolledBack);
}

TEST_F(Installer, ANewServiceThatCrashesLaterGivesWayToTheOldOneToo) {
    ASSERT_NO_FATAL_FAILURE(renew());
    EXPECT_EQ(install(lacking_release()).first, 1) << "changes nothing";
    ASSERT_EQ(install(release()), Outcome(0, "")) << "nor does the same one";
    crash();
    ASSERT_TRUE(works());
    ASSERT_NE(test::read_text(folder / "q-service"), old) << "once may be chance";
    crash();
    EXPECT_TRUE(works());
    EXPECT_EQ(test::read_text(folder / "q-service"), old);
    EXPECT_THAT(test::read_text(folder / "q-service-manager"), EndsWith("old"));
    EXPECT_TRUE(test::soon([&] { return journal()->is_final(); })) << "the old one works before";
    EXPECT_EQ(installed(), all_programs);
    const auto last = *journal();
    EXPECT_EQ(last.phase, Phase::RolledBack);
    EXPECT_EQ(last.fault, "новая версия службы завершалась сбоем");
    EXPECT_EQ(last.committed->service_digest, last.origin.service_digest) << "what may be installed by hand again";
}

TEST_F(Installer, ANewServiceGivesWayAlsoAfterAnotherInstallationWasKilledBeforeItChangedAnything) {
    ASSERT_NO_FATAL_FAILURE(renew());
    const auto next = broken_release();
    test::write_text(next / "q-clipboard-keeper", "#!/bin/sh\ntouch \"$0.tried\"\nsleep 20\n");
    auto installer = start_program(programs / "qz-installer", {next});
    ASSERT_TRUE(test::soon([&] {
        return std::ranges::any_of(test::names_in(folder), [](const auto& name) { return name.ends_with(".tried"); });
    }));
    end_at_once(installer);
    crash();
    ASSERT_TRUE(works());
    crash();
    EXPECT_TRUE(works());
    EXPECT_EQ(test::read_text(folder / "q-service"), old);
}

TEST_F(Installer, WhatIsLeftOfATrialThatIsOverComesBackNoMore) {
    ASSERT_NO_FATAL_FAILURE(renew());
    remove(folder / install::backup_name(*journal(), "q-service"));
    run(programs / "q-zandrel-client", {"--install-service", install::take_back_option});
    EXPECT_TRUE(works());
    EXPECT_THAT(test::read_text(folder / "q-service-manager"), Not(EndsWith("old"))) << "beside the new service";
}

TEST_F(Installer, ANewServiceWhoseHostNeverWorksGivesWayToTheOldOneToo) {
    ASSERT_NO_FATAL_FAILURE(renew());
    // As if this version alone couldn't read what is stored.
    test::write_text(default_state_dir() / "access.hash", "\xff");
    std::filesystem::permissions(default_state_dir() / "access.hash", std::filesystem::perms(0600));
    crash();
    EXPECT_TRUE(test::soon([&] { return test::read_text(folder / "q-service") == old; }, 100s));
}

TEST_F(Installer, ProgramsThatRanNoMoreDontComeBack) {
    ASSERT_EQ(install(release()), Outcome(0, ""));
    for (const auto* name : {"q-service", "q-service-manager"}) {
        test::write_text(dir / name, "#!/bin/sh\nexit 127\n");
        permissions(dir / name, std::filesystem::perms(0755));
        rename(dir / name, folder / name);
    }
    ASSERT_TRUE(lifecycle::end_programs(lifecycle::running_programs(), 0s));
    install_until(Phase::Prepared);
    run(programs / "q-zandrel-client", {"--install-service", install::take_back_option});  // as systemd does then
    ASSERT_EQ(install(release()), Outcome(0, "")) << "a repair that was killed forbids no other";
    EXPECT_THAT(test::names_in(default_state_dir()), Not(Contains(StartsWith("device.key.rotated-"))));
    for (int crashes = 0; crashes < 3; ++crashes) {
        ASSERT_TRUE(works());
        crash();
    }
    EXPECT_TRUE(works());
    EXPECT_EQ(test::read_text(folder / "q-service"), test::read_text(release() / "q-service"));
}

TEST_F(Installer, KeepsNoCopiesWhereThereWasNoServiceToGoBackTo) {
    ASSERT_EQ(install(release()), Outcome(0, ""));
    switch_off();
    remove(folder / "q-service");
    ASSERT_EQ(install(release()), Outcome(0, ""));
    EXPECT_TRUE(works());
    EXPECT_EQ(test::names_in(folder), all_programs);
    EXPECT_THAT(test::names_in(default_state_dir()), Not(Contains(StartsWith("device.key.rotated-"))));
}

TEST_F(Installer, APcThatWasSwitchedOffWhileAReleaseWasTakenBackKnowsWhichOneItHas) {
    ASSERT_NO_FATAL_FAILURE(renew());
    switch_off();
    auto last = *journal();
    for (const auto& program : all_programs)
        if (const auto copy = folder / install::backup_name(last, program); exists(copy))
            rename(copy, folder / program);
    last.phase = Phase::Registered;
    ASSERT_TRUE(records::write_install_journal(default_state_dir(), last));
    const auto manager = switch_on();
    EXPECT_TRUE(test::soon([&] { return journal()->phase == Phase::RolledBack; }));
    EXPECT_TRUE(works());
}

TEST_F(Installer, KilledAtAnyStepItFinishesTheNextTime) {
    ASSERT_EQ(install(release()), Outcome(0, ""));
    for (auto phase = Phase::Prepared; phase < Phase::Committed; phase = Phase(int(phase) + 1)) {
        SCOPED_TRACE(int(phase));
        install_until(phase);
        EXPECT_EQ(install(broken_release()).first, 1);
        EXPECT_TRUE(works()) << "as before both";
        ASSERT_EQ(install(release()), Outcome(0, ""));
        EXPECT_TRUE(works());
        EXPECT_EQ(installed(), all_programs);
        EXPECT_EQ(journal()->phase, Phase::Committed);
    }
}

TEST_F(Installer, KilledAtAnyStepItLeavesThePcWithItsService) {
    ASSERT_EQ(install(release()), Outcome(0, ""));
    for (auto phase = Phase::Prepared; phase < Phase::Committed; phase = Phase(int(phase) + 1)) {
        SCOPED_TRACE(int(phase));
        ASSERT_EQ(install(older_release()), Outcome(0, ""));
        install_until(phase);
        const auto killed = Clock::now();
        EXPECT_TRUE(test::soon([&] { return journal()->is_final(); }));
        EXPECT_TRUE(works());
        EXPECT_LT(Clock::now() - killed, 15s);
        EXPECT_EQ(test::read_text(folder / "q-service") == old, journal()->phase != Phase::Committed);
        EXPECT_TRUE(test::soon([&] { return installed() == all_programs; }));
    }
}

TEST_F(Installer, KilledTheFirstTimeItLeavesTheWholeServiceOrNothing) {
    for (const auto phase : {Phase::ServicePublished, Phase::Registered}) {
        SCOPED_TRACE(int(phase));
        install_until(phase);
        std::optional<records::InstallJournal> last;
        EXPECT_TRUE(test::soon([&] { return (last = journal())->is_final(); }));
        const bool is_whole = last->phase == Phase::Committed;
        EXPECT_TRUE(test::soon(
            [&] { return installed() == (is_whole ? all_programs : std::set<std::string>{".qz-install.lock"}); }));
        EXPECT_EQ(service_config("QService").has_value(), is_whole);
    }
}

TEST_F(Installer, KilledTogetherWithTheServiceManagerItLeavesThePcWithItsService) {
    ASSERT_EQ(install(release()), Outcome(0, ""));
    install_until(Phase::ServiceRetired);
    auto managers = lifecycle::running_programs();
    std::erase_if(managers, [](const auto& program) { return program.name != "q-service-manager"; });
    EXPECT_TRUE(lifecycle::end_programs(managers, 0s));
    EXPECT_TRUE(works());
    EXPECT_TRUE(test::soon([&] { return installed() == all_programs; }));
}

TEST_F(Installer, APcThatWasSwitchedOffDuringAnInstallationStartsWithItsOldService) {
    ASSERT_EQ(install(release()), Outcome(0, ""));
    const auto old = test::read_text(folder / "q-service");
    auto installer = start_program(programs / "qz-installer", {broken_release()});
    const auto last = journal()->nonce;
    ASSERT_TRUE(test::soon([&] { return journal()->nonce != last && journal()->phase >= Phase::ServicePublished; }));
    kill(pid_t(installer.id()), SIGSTOP);  // all ends at once
    ASSERT_TRUE(lifecycle::end_programs(lifecycle::running_programs(), 0s));
    end_at_once(installer);
    ASSERT_NE(test::read_text(folder / "q-service"), old);
    const auto manager = switch_on();
    EXPECT_TRUE(works());
    EXPECT_EQ(test::read_text(folder / "q-service"), old);
}

TEST_F(Installer, WhatAKilledOneHasLeftIsUndoneWhenTheNextIsRefused) {
    ASSERT_EQ(install(older_release()), Outcome(0, ""));
    install_until(Phase::ServicePublished);
    ASSERT_NE(test::read_text(folder / "q-service"), old);
    EXPECT_THAT(install(lacking_release()).second, HasSubstr("libgone.so.7"));
    EXPECT_TRUE(works());
    EXPECT_EQ(test::read_text(folder / "q-service"), old);
}

TEST_F(Installer, LeavesASessionAlone) {
    ASSERT_EQ(install(release()), Outcome(0, ""));
    ASSERT_TRUE(works());
    const auto service = service_status("QService")->process;
    const test::Service other;
    ASSERT_TRUE(other.run_window(Role::Client, "SetAccessPassword \"open sesame\"\nwait Notice\n"));
    const auto seen = dir / "seen";
    // It holds its own input open.
    const auto window = start_program(
        "/bin/sh",
        {"-c",
         fmt::format("mkfifo '{0}'; exec 3<>'{0}'; echo 'wait Ready\nConnect 127.0.0.1:{1}' >&3; exec '{2}' <&3 >'{3}'",
                     (dir / "lines").native(), other.lan_port, (programs / "window/q-zandrel-admin").native(),
                     seen.native())});
    ASSERT_TRUE(test::soon([&] { return test::read_text(seen).contains("needs_password: true"); }))
        << test::read_text(seen);

    const auto last = journal()->nonce;
    const auto [code, text] = install(release());
    EXPECT_EQ(code, 1);
    EXPECT_THAT(text, StartsWith("служба занята активным сеансом"));
    EXPECT_EQ(journal()->nonce, last) << "nothing is prepared in vain";
    EXPECT_EQ(service_status("QService")->process, service);
    EXPECT_FALSE(window.ended());
    (void)window.kill();
    EXPECT_EQ(installed(), all_programs);
}

TEST_F(Installer, OpensTheWindowsAgainThatItClosed) {
    if (test::read_text("/proc/self/setgroups") == "deny\n") GTEST_SKIP() << "only the real root acts for others";
    test::Logind logind;
    logind.sign_in("9", geteuid(), "anna");
    const auto desktop = start({.program = "/bin/sleep",
                                .arguments = {"600"},
                                .environment = {"XDG_SESSION_ID=9", "DISPLAY=:79"},
                                .dies_with_us = true});
    ASSERT_EQ(install(release()), Outcome(0, ""));
    ASSERT_TRUE(test::soon([] { return console_session() && console_session()->display() == ":79"; }));
    const auto first = journal()->nonce;
    auto installer = start_program(programs / "qz-installer", {release()});
    ASSERT_TRUE(test::soon([&] { return journal()->nonce != first; }));
    const auto window = start_program(folder / "q-zandrel-client", {});  // she has just signed in
    const auto opened_again = [&] {
        return test::soon([&] {
            return std::ranges::any_of(lifecycle::running_programs(), [&](const auto& program) {
                return program.name == "q-zandrel-client" && program.process.id() != window.id();
            });
        });
    };
    ASSERT_TRUE(installer.wait(60s));
    EXPECT_TRUE(window.ended());
    EXPECT_TRUE(opened_again());

    install_until(Phase::WindowPublished);
    EXPECT_EQ(install(lacking_release()).first, 1);
    EXPECT_TRUE(opened_again()) << "those that a killed installer had closed";
}

TEST_F(Installer, RefusesBeforeAnythingIsChanged) {
    const auto refusal = [&](const Outcome& outcome) { return outcome.first == 1 ? outcome.second : "installed"; };
    EXPECT_THAT(refusal(install(lacking_release())), HasSubstr("libgone.so.7"));

    // One byte of the service that the client carries.
    auto client = test::read_text(programs / "q-zandrel-client");
    client[client.find("Отдельная команда q-service install")] ^= 1;
    test::write_text(dir / "changed", client);
    permissions(dir / "changed", std::filesystem::perms(0755));
    const test::ScratchVariable english("LC_ALL", "C.UTF-8");
    EXPECT_THAT(refusal(run(dir / "changed", {"--install-service"})), HasSubstr("not signed with the release key"));

    const auto other = lifecycle::take_install_lock(folder);
    ASSERT_TRUE(other);
    EXPECT_THAT(refusal(install(release())), HasSubstr("установка уже выполняется"));
    permissions(folder, std::filesystem::perms(0777));
    EXPECT_THAT(refusal(install(release())), HasSubstr("небезопасный каталог установки"));
    EXPECT_THAT(installed(), ElementsAre(".qz-install.lock"));
    EXPECT_FALSE(service_config("QService"));
}

TEST_F(Installer, AFullDiskOrAFileThatCantBeReplacedLeavesTheOldService) {
    if (!test::may_mount()) GTEST_SKIP() << "this system allows no mounts";
    ASSERT_EQ(install(older_release()), Outcome(0, ""));
    ASSERT_TRUE(works());
    const auto service = service_status("QService")->process;
    const auto no_room = install_after("trap '' XFSZ; ulimit -f 1000");
    EXPECT_EQ(no_room.first, 1);
    EXPECT_THAT(no_room.second, HasSubstr("образ не подготовлен"));
    EXPECT_EQ(installed(), all_programs);
    EXPECT_EQ(service_status("QService")->process, service) << "nobody noticed anything";

    for (const std::string program : {"q-clipboard-keeper", "q-service", "q-zandrel-client"}) {
        SCOPED_TRACE(program);
        const auto stuck = install_after(fmt::format("mount --bind {0} {0}", program));
        EXPECT_EQ(stuck.first, 1);
        EXPECT_THAT(stuck.second, HasSubstr("атомарная замена " + program));
        EXPECT_TRUE(works());
        EXPECT_EQ(test::read_text(folder / "q-service"), old);
        EXPECT_EQ(installed(), all_programs);
        EXPECT_EQ(journal()->phase, Phase::RolledBack);
    }
}

TEST_F(Installer, RenewsAnOlderVersionAndNeverANewerOne) {
    const auto install_version = [&](char last) {
        const auto changed = release();
        auto program = test::read_text(changed / "q-service");
        const std::string note("Q-Zandrel\0\0\0", 12);
        const auto version = program.find(note + std::string(product::version));
        program[version + note.size() + product::version.size() - 1] = last;
        test::write_text(changed / "q-service", program);
        return install(changed);
    };
    ASSERT_EQ(install_version('3'), Outcome(0, ""));
    EXPECT_EQ(program_version(folder / "q-service"), "0.72a23");
    ASSERT_EQ(install(release()), Outcome(0, ""));
    EXPECT_EQ(program_version(folder / "q-service"), product::version);
    ASSERT_EQ(install_version('5'), Outcome(0, ""));
    const auto refused = install(release());
    EXPECT_EQ(refused.first, 1);
    EXPECT_THAT(refused.second, StartsWith("установлена более новая служба 0.72a25"));
    EXPECT_TRUE(works());
}

TEST_F(Installer, TheServiceIsThereAgainAfterARestartOfThePc) {
    ASSERT_EQ(install(release()), Outcome(0, ""));
    switch_off();
    EXPECT_FALSE(service_status("QService")->process);
    const auto manager = switch_on();
    EXPECT_TRUE(works());
}

TEST_F(Installer, TheServiceStartsWhereEverybodyCouldChangeItsFiles) {
    ASSERT_EQ(install(release()), Outcome(0, ""));
    ASSERT_TRUE(works());
    switch_off();
    for (const auto& place : {default_state_dir(), platform::records()})
        for (const auto& entry : std::filesystem::recursive_directory_iterator(place))
            if (!entry.is_symlink()) permissions(entry, std::filesystem::perms(0777));
    const auto manager = switch_on();
    EXPECT_TRUE(is_reached());
}

TEST_F(Installer, ADamagedKeyIsSaidBeforeAnythingIsChanged) {
    ASSERT_EQ(install(release()), Outcome(0, ""));
    const auto key = default_state_dir() / "device.key";
    ASSERT_TRUE(test::soon([&] { return exists(key); }));
    test::write_text(key, "damaged");
    const test::ScratchVariable english("LC_ALL", "C.UTF-8");
    const auto [code, text] = install();
    EXPECT_EQ(code, 1);
    EXPECT_THAT(text, HasSubstr("a new number: sudo rm " + key.native()));
    remove(key);
    EXPECT_EQ(install(release()), Outcome(0, ""));
}

TEST_F(Installer, TheServiceStartsOnADiskThatTakesNoMoreWrites) {
    if (!test::may_mount()) GTEST_SKIP() << "this system allows no mounts";
    ASSERT_EQ(install(release()), Outcome(0, ""));
    ASSERT_TRUE(works());
    switch_off();
    test::write_text(default_state_dir() / "staging-boundary.id", "");  // as after a start that numbers disks anew
    const auto manager = start_program(
        "/usr/bin/unshare", {"--mount", "/bin/sh", "-c",
                             fmt::format("mount --bind '{0}' '{0}' && mount -o remount,bind,ro '{0}' && exec '{1}'",
                                         default_state_dir().native(), (folder / "q-service-manager").native())});
    EXPECT_TRUE(is_reached()) << "by windows and specialists";
}

TEST_F(Installer, AServiceThatIsJustStartingDelaysNoShutdown) {
    ASSERT_EQ(install(release()), Outcome(0, ""));
    switch_off();
    const auto manager = switch_on();
    ASSERT_TRUE(test::soon([] { return service_status("QService").value_or(ServiceStatus()).process != 0; }));
    ASSERT_TRUE(manager.ask_to_end());
    EXPECT_TRUE(manager.wait(15s));
}

// The person has downloaded the window program, and installs the service from it.
struct InstallerOfAPerson : Installer {
    const test::Servers servers;
    const test::ScratchVariable server{"QZ_CONTROL_ADDR", servers.control()},
        path{"PATH", dir.path().native() + ":/usr/bin:/bin"}, own{"LOCALAPPDATA", dir / "person"};
    const test::Display screen{480, 724};
    const std::string log = dir / "person/Q-Zandrel/logs/q-zandrel-client.log";

    // What the system does when it is asked for an administrator's rights.
    void when_asked(const std::string& commands) const {
        test::write_text(dir / "pkexec", "#!/bin/sh\n" + commands);
        permissions(dir / "pkexec", std::filesystem::perms(0755));
    }
    // Alone in its folder: it would start a service that lies beside it.
    test::Client open_window() {
        create_directories(dir / "downloads");
        copy_file(programs / "q-zandrel-client", dir / "downloads/q-zandrel-client");
        return {dir / "downloads/q-zandrel-client", dir.path(), screen.name()};
    }
};

constexpr auto gives_rights = "shift\nexec \"$@\"\n";  // what comes first is meant for pkexec

TEST_F(InstallerOfAPerson, LeavesTheInstalledWindowWithTheNumberOfThePc) {
    when_asked(gives_rights);
    auto window = open_window();
    ASSERT_TRUE(test::soon([&] { return window.offers("install"); }));
    window.press("install");
    ASSERT_TRUE(test::soon([&] { return window.program().runs(folder / "q-zandrel-client"); })) << test::read_text(log);
    window.connect();
    EXPECT_TRUE(test::soon([&] { return window.offers("client-own-main-copy"); })) << window.state();
    EXPECT_FALSE(window.offers("install-card"));
    EXPECT_TRUE(works());
}

TEST_F(InstallerOfAPerson, MayBeRefusedOrFailAndStartedAgain) {
    auto window = open_window();
    const auto says = [&](const char* reason) {
        return test::soon([&] { return test::read_text(log).contains(reason) && window.offers("install"); });
    };
    ASSERT_TRUE(test::soon([&] { return window.offers("install"); }));
    when_asked("echo Request dismissed >&2\nexit 126\n");
    window.press("install");
    EXPECT_TRUE(says("отказ в правах): Request dismissed")) << test::read_text(log);

    when_asked(gives_rights);
    create_directories(folder);
    const auto other = lifecycle::take_install_lock(folder);
    ASSERT_TRUE(other);
    window.press("install");
    EXPECT_TRUE(says("Причина установщика: установка уже выполняется")) << test::read_text(log);
    window.press("cancel");
    EXPECT_TRUE(test::soon([&] { return window.offers("install-card"); }));
}

}  // namespace
