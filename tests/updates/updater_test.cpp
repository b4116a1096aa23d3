// When updates are looked for, fetched and installed, and what people read of it. Releases are scripts here.
#include "updates/updater.h"

#include <sys/mount.h>

#include <ctime>

#include "diag/tasks.h"
#include "platform/service_manager.h"
#include "records/install_journal.h"
#include "state/staging.h"
#include "support/programs.h"
#include "updates/pc.h"

using namespace testing;
using namespace qz;
using namespace qz::updates;
using Notice = event::UpdateNotice;

namespace {

// A real updater runs on the loop while the test moves the clock, sets busy and publishes scripts
// as releases. What happened is read from the notices sent to the two programs and from the file
// to which each started script adds a line.
struct UpdaterTest : test::UpdatesTest {
    Programs programs;
    std::shared_ptr<Program> client = test::connect_program(Role::Client, &programs),
                             admin = test::connect_program(Role::Admin, &programs);
    lifecycle::InstallationGate gate;
    bool busy = false;
    std::optional<Updater> updater;
    TaskGroup tasks{loop};
    // Where a release writes with which arguments it was started.
    const std::filesystem::path started = dir / "started", install_dir = dir / "programs/Q-Zandrel";

    UpdaterTest() {
        std::filesystem::create_directories(install_dir);
        // Version 0.72a24, without a program.
        EXPECT_TRUE(platform::create_service("QService", {.command = '"' + platform::own_image().string() + '"'}));
        // Noon comes first, so that the updater doesn't begin in the hours when it installs by
        // itself.
        go_to(12);
        start();
    }
    ~UpdaterTest() { stop(); }
    void start() {
        updater.emplace(origin, programs);
        // The updater asks this function anew each time, so a test changes the answer by setting
        // busy.
        tasks.spawn("updates", updater->run(gate, [this] { return busy; }, ""));
        live(5s, 100ms);
    }
    void stop() {
        // The task runs inside the updater, so it has to end before the updater is destroyed.
        test::drive(loop, tasks.end());
        updater.reset();
    }

    void offer(std::string version, std::string_view script = "exit 3", std::uint8_t component = 1) {
        // Each start adds one line with its arguments. The last exit keeps the shell from reading
        // on into the signature that released() puts behind the script, for scripts that don't
        // exit by themselves.
        release(std::move(version),
                released(fmt::format("#!/bin/sh\necho \"$@\" >> '{}'\n{}\nexit\n", started.native(), script)),
                component);
    }
    int starts() const {
        const auto text = test::read_text(started);
        return int(std::ranges::count(text, '\n'));
    }
    bool starts_once() {
        // True as soon as there is exactly one start. A second start that came before the first
        // look would make it fail.
        return test::live_until(loop, [this] { return starts() == 1; }, 10s, 10ms);
    }
    static constexpr int night = 3;  // by then every PC has had its turn
    static void go_to(int hour) {
        const auto now = std::time_t(unix_seconds());
        std::tm local{};
        localtime_r(&now, &local);
        // From 14:20 to 3 it is (3 - 14 + 24) % 24 = 13 hours less 20 minutes, which gives 3:00 of
        // the next day. Within the hour asked for, the clock goes back to its beginning.
        advance_clock((hour - local.tm_hour + 24) % 24 * 1h - local.tm_min * 1min);
    }
    void live(Clock::duration time, Clock::duration step = 1s) { test::live(loop, time, step); }

    // Once it has finished what it is at.
    void ask_to_install(const std::shared_ptr<Program>& program, std::string_view answer = {}) {
        const auto answered = [&] {
            // The wish is repeated at every look, because the updater may still be at something
            // else and put it off. Without an expected answer, anything but that postponement will
            // do.
            updater->install(program);
            const auto texts = test::texts_to(*program);
            return answer.empty() ? texts.empty() || !texts.back().starts_with("Обновление отложено")
                                  : !texts.empty() && texts.back().starts_with(answer);
        };
        EXPECT_TRUE(test::live_until(loop, answered, 1min, 100ms));
    }
    // The last notice that the program was sent until `state` came.
    std::optional<Notice> wait_for(Program& program, Notice::State state, std::optional<int> progress = {}) {
        std::optional<Notice> found;
        test::live_until(
            loop,
            [&] {
                for (const auto& event : test::sent_to(program)) {
                    const auto* notice = std::get_if<Notice>(&event);
                    // If no progress is asked for, the notice is compared with its own and so
                    // always fits. Of several fitting notices the last one is kept.
                    if (notice && notice->state == state && notice->progress == progress.value_or(notice->progress))
                        found = *notice;
                }
                return found.has_value();
            },
            3min);
        return found;
    }
};

TEST_F(UpdaterTest, AReleaseIsInstalledAtNightWhenNobodyIsDisturbed) {
    offer("0.72a25");
    const auto found = wait_for(*client, Notice::offer);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->offered, "0.72a25");
    // By day the release is offered and not fetched, so the staging folder stays empty.
    live(10min, 30s);
    EXPECT_THAT(test::names_in(state / "updates-machine-v1"), IsEmpty());

    busy = true;
    go_to(night);
    live(10min, 30s);
    EXPECT_EQ(starts(), 0);
    const auto log = test::read_text(dir / "logs/logs/qz_update_tests.log");
    // If the first and the last place are the same, the line occurs once. They would also be equal
    // if it were missing, which the next check rules out.
    EXPECT_EQ(log.find("автообновление отложено"), log.rfind("автообновление отложено")) << "said once";
    EXPECT_NE(log.find("автообновление отложено"), log.npos);
    busy = false;
    const auto failed = wait_for(*client, Notice::failed);
    ASSERT_TRUE(failed);
    // The 3 in brackets is the exit status of the script that offer() writes by default.
    EXPECT_EQ(failed->note, "Установщик завершился до остановки службы (3). Обновление не применено");
    // Nobody asked for this installation, so the arguments name no window to open afterwards.
    EXPECT_THAT(test::read_text(started),
                MatchesRegex("--installer-report=[0-9]+-[0-9a-f]{32} --install-service --quiet\n"));
    const auto other = gate.begin_auto();
    ASSERT_TRUE(other) << "others may install now";
    // The test took the gate itself to see that it is free. Unless it is given back, the
    // installation of the next night would find it taken.
    gate.finish_auto(*other);

    live(30min, 1min);
    EXPECT_TRUE(starts_once()) << "once in a night";
    EXPECT_THAT(test::names_in(install_dir), IsEmpty());
    EXPECT_THAT(test::names_in(state / "updates-machine-v1"), IsEmpty());
    // Noon lies between the two nights, so the second call reaches the next day and not the
    // beginning of the same night.
    go_to(12);
    go_to(night);
    EXPECT_TRUE(test::live_until(
        loop, [this] { return starts() == 2; }, 10min, 1s))
        << "what was in its way may be gone";
}

TEST_F(UpdaterTest, WhoAsksDuringACheckHearsWhatComesOfIt) {
    const auto second = test::connect_program(Role::Client);
    offer("0.72a25");
    // Both ask before either has been answered, and each must still get the offer.
    for (const auto& program : {client, second}) updater->look(program);
    for (const auto& program : {client, second}) {
        const auto found = wait_for(*program, Notice::offer);
        ASSERT_TRUE(found);
        EXPECT_EQ(found->offered, "0.72a25");
    }
}

TEST_F(UpdaterTest, APersonsWishGoesAsSoonAsNobodyWorksHere) {
    offer("0.72a25");
    client->identity = {1, "S-1-22-1-1000", 7, {3}};
    busy = true;
    ask_to_install(client, "Обновление установится, когда завершатся сеансы");
    // The package is fetched at once, by day and while others work. Only the installation waits
    // for busy to end.
    ASSERT_TRUE(wait_for(*client, Notice::offer, 100));
    live(10min, 30s);
    EXPECT_EQ(starts(), 0);

    // It is still about noon: a person's wish waits for the sessions to end and not for the night.
    busy = false;
    const auto failed = wait_for(*client, Notice::failed);
    ASSERT_TRUE(failed);
    EXPECT_TRUE(starts_once());
    EXPECT_THAT(test::read_text(started), HasSubstr(" --quiet --initial-target=qz-launch-v2:{"))
        << "its window opens again";
    EXPECT_TRUE(updater->may_retry(Role::Client, "0.72a25"));
    ask_to_install(client);
    EXPECT_TRUE(test::live_until(loop, [this] { return starts() == 2; }, 1min, 100ms));
    EXPECT_THAT(test::texts_to(*client), Contains(EndsWith("Установка начинается немедленно")))
        << "whoever pressed for it needs not wait for the night";
}

TEST_F(UpdaterTest, WhoeverLostHisWindowReadsWhatBecameOfTheUpdate) {
    // The script stays at work for a while, so the test can restart the service in the middle of
    // the installation.
    offer("0.72a25", "sleep 100");
    ask_to_install(client);
    ASSERT_TRUE(wait_for(*client, Notice::installing));
    // The installer ends this service, and takes back what it can't finish.
    ASSERT_TRUE(records::write_install_journal(
        state, {.nonce = {1}, .phase = records::InstallJournal::Phase::RolledBack, .fault = "служба не запустилась"}));
    stop();
    start();
    constexpr auto text = "Обновление до 0.72a25 не удалось, работает прежняя версия. Причина: служба не запустилась";
    updater->look(client);
    EXPECT_THAT(test::texts_to(*client), Contains(text));
    // The notice goes on carrying the reason for the window, while the separate message isn't
    // repeated.
    updater->look(client);
    EXPECT_EQ(wait_for(*client, Notice::failed).value_or(Notice()).note, text);
    EXPECT_THAT(test::texts_to(*client), Not(Contains(text))) << "said once";
    EXPECT_THAT(test::read_text(dir / "logs/logs/qz_update_tests.log"), HasSubstr(text));
    EXPECT_TRUE(updater->may_retry(Role::Client, "0.72a25"));
}

TEST_F(UpdaterTest, AFullDiskIsToldAndCostsNoRelease) {
    if (mount("", install_dir.c_str(), "tmpfs", 0, "size=4k,mode=755") != 0)
        GTEST_SKIP() << "needs root for a small disk";
    // The disk has 4096 bytes in all and this file takes them, so there is no room for the
    // package.
    test::write_text(install_dir / "large", std::string(4096, 'x'));
    offer("0.72a25");
    ask_to_install(client);
    const auto failed = wait_for(*client, Notice::failed);
    // Unmounted before the first check that can leave the test, so that the small disk never stays
    // behind. The folder beneath it has room again for the second try.
    umount2(install_dir.c_str(), MNT_DETACH);
    ASSERT_TRUE(failed);
    EXPECT_THAT(failed->note, Optional(std::string("Для обновления не хватает места на диске: нужно 1 МБ")));
    EXPECT_EQ(starts(), 0);
    EXPECT_TRUE(updater->may_retry(Role::Client, "0.72a25"));
    ask_to_install(client, "Запрошено ручное применение");
    EXPECT_TRUE(starts_once()) << "at once";
}

TEST_F(UpdaterTest, WhatWasFetchedOutlastsARestart) {
    offer("0.72a25");
    ASSERT_TRUE(wait_for(*client, Notice::offer));
    // Another installer waits, and has its programs there.
    const auto others = install_dir / ".qz-install-00112233445566778899aabbccddeeff";
    test::write_text(others, "");
    // Another installer has asked for the gate and still waits for its answer. As long as it does,
    // the updater may fetch but not start.
    ASSERT_FALSE(gate.request_seal(7, [](bool) { return true; }).answer);
    ask_to_install(client);
    ASSERT_TRUE(wait_for(*client, Notice::offer, 100));
    live(10s);
    EXPECT_EQ(starts(), 0);

    stop();
    // With both servers gone, an offer at 100 can only come from the record and the package on
    // disk.
    control.stop();
    mirror.stop();
    // A restarted service would begin with a fresh gate, and the waiting request would be gone
    // with the old one.
    gate = {};
    start();
    live(2s);
    updater->look(client);
    const auto back = wait_for(*client, Notice::offer, 100);
    ASSERT_TRUE(back);
    EXPECT_EQ(back->offered, "0.72a25");
    ask_to_install(client);
    EXPECT_TRUE(wait_for(*client, Notice::failed));
    EXPECT_TRUE(starts_once());
    live(1s);
    // Cleaning up after its own installation, the updater must leave the folder of the other
    // installer alone.
    EXPECT_TRUE(exists(others));
}

TEST_F(UpdaterTest, AnUpdateThatCameAnotherWayHoldsUpNoNewerOne) {
    // The record has to be in place before the updater starts, and the constructor has already
    // started one.
    stop();
    const auto manifest = release("0.72a24", released("old"));
    const auto staging = setup::update_staging::prepare(state);
    ASSERT_TRUE(staging);
    const auto package = staging->folder / package_name(1, manifest.version);
    test::write_text(package, released("old"));
    updates::keep(state, ReadyUpdate{manifest, package});
    // Makes sure that the record is a valid one. Otherwise the test would also pass because the
    // record was thrown away.
    ASSERT_TRUE(updates::restore(state, 1));
    start();
    offer("0.72a25");
    // Progress 0 shows that this is the new release and not the kept one, whose package is already
    // there.
    EXPECT_TRUE(wait_for(*client, Notice::offer, 0));
}

TEST_F(UpdaterTest, AMissingServerIsNoFailureOfARelease) {
    offer("0.72a25");
    ASSERT_TRUE(wait_for(*client, Notice::offer));
    control.stop();
    mirror.stop();
    live(2s);
    updater->look(client);
    // The notice must come without a version, as no release is to blame. The "?" makes the check
    // fail if no notice comes at all.
    EXPECT_EQ(wait_for(*client, Notice::failed).value_or(Notice{.offered = "?"}).offered, std::nullopt);
    updater->look(client);
    EXPECT_EQ(wait_for(*client, Notice::offer).value_or(Notice()).offered, "0.72a25") << "it can still be asked for";
    live(1min);
    // Takes away the notices sent so far, so that the failures below are those of the night.
    test::sent_to(*client);
    go_to(night);
    for (int attempt = 0; attempt < 3; ++attempt) {
        const auto failed = wait_for(*client, Notice::failed);
        ASSERT_TRUE(failed) << attempt;
        EXPECT_THAT(failed->note, Optional(HasSubstr("серверы обновлений недоступны")));
        // One minute more than the half hour between tries. Three failures would use up the budget
        // of a release, but these are the servers' and must not count: the installation still
        // begins once they are back.
        live(31min, 1min);
    }
    control.start();
    mirror.start();
    EXPECT_TRUE(wait_for(*client, Notice::installing));
}

TEST_F(UpdaterTest, ForgedReleasesKeepNoTrueOneAway) {
    for (const auto* version : {"0.72a25", "9999.9999"}) {
        // The manifest is signed as it should be, but the file lacks the signature of the release
        // key.
        release(version, "rubbish");
        go_to(night);
        const auto failed = wait_for(*client, Notice::failed);
        ASSERT_TRUE(failed);
        EXPECT_EQ(failed->offered, version);
        EXPECT_THAT(failed->note, Optional(EndsWith("обновление не подписано ключом выпуска")));
        go_to(12);
    }
    // The true release has the version of the first forged one and a lower one than the second.
    // Neither may stand in its way.
    offer("0.72a25");
    go_to(night);
    EXPECT_TRUE(wait_for(*client, Notice::installing));
    EXPECT_TRUE(starts_once());
}

TEST_F(UpdaterTest, APcThatGetsItsNetworkLateLooksAgainSoon) {
    offer("0.72a25");
    control.stop();
    mirror.stop();
    live(2min);
    control.start();
    mirror.start();
    live(28min, 30s);
    // Nobody calls look() here, so the offer must come from the updater's own checks, within 35
    // minutes of the servers' return.
    live(7min);
    EXPECT_TRUE(wait_for(*client, Notice::offer));
}

TEST_F(UpdaterTest, APackageThatChangesWhileItWaitsIsNotStarted) {
    offer("0.72a25");
    ASSERT_TRUE(wait_for(*client, Notice::offer));
    go_to(night);
    ASSERT_TRUE(wait_for(*client, Notice::offer, 100));
    // Set between the end of the download and the start, so that the package lies waiting while
    // the test changes it.
    busy = true;
    live(1s);
    const auto package = state / "updates-machine-v1/q-zandrel-client-0.72a25.part";
    auto changed = test::read_text(package);
    // Five characters on from the "e" is the digit. The size stays the same, so the checksum has
    // to tell.
    changed[changed.find("exit 3") + 5] = '4';
    test::write_text(package, changed);
    busy = false;
    const auto failed = wait_for(*client, Notice::failed);
    ASSERT_TRUE(failed);
    EXPECT_THAT(failed->note, Optional(AllOf(StartsWith("Обновление остановлено при проверке пакета"),
                                             EndsWith("контрольная сумма обновления не совпала"))));
    EXPECT_EQ(starts(), 0);
    EXPECT_THAT(test::names_in(install_dir), IsEmpty());

    // The changed package is no fault of the release, so it costs no try. Asked for again, the
    // true one is installed.
    EXPECT_TRUE(updater->may_retry(Role::Client, "0.72a25"));
    ask_to_install(client);
    EXPECT_TRUE(wait_for(*client, Notice::installing));
    EXPECT_TRUE(starts_once());
}

TEST_F(UpdaterTest, OneProgramDoesNotHoldUpTheOther) {
    offer("0.72a25");
    ASSERT_TRUE(wait_for(*client, Notice::offer));
    go_to(night);
    ASSERT_TRUE(wait_for(*client, Notice::offer, 100));
    busy = true;
    // The night passes while somebody works. By day the fetched package goes on waiting, although
    // nobody is busy any more.
    go_to(12);
    busy = false;
    live(10s);
    EXPECT_EQ(starts(), 0);

    offer("0.74a17", "exit 3", 2);
    // The other program's update is asked for by a person and goes at once, with the first one
    // still waiting. The single start counted below is therefore the admin's.
    ask_to_install(admin);
    EXPECT_TRUE(wait_for(*admin, Notice::installing));
    EXPECT_TRUE(starts_once());
}

}  // namespace
