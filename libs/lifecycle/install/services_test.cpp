// Stopping the old service, starting the new one and going back, on a PC that exists only here.
#include <gmock/gmock.h>

#include "lifecycle/install/fake_services.h"
#include "lifecycle/install/new_service.h"
#include "records/trusted_files.h"

using namespace testing;

namespace qz::install {
namespace {

using Process = FakeServices::Process;
using Service = FakeServices::Service;

// A test registers services in `pc`, calls the install steps and then looks at what is left in
// `pc` and at `pc.done`, the list of changes made. Assigning `pc = {}` begins anew, also without
// the hooks on_pause and on_start, so these are set after it.
struct Installing : Test {
    FakeServices pc;
    const platform::Path folder = setup::install_dir(), image = folder / "q-service";

    // Registers a service of ours without starting it; pc.run does that. The value in
    // restart_after lets a comparison of whole configurations notice when it got lost on the way
    // back.
    Service& add(const std::string& name, const std::string& program = "q-service") {
        auto& service = pc.services[name];
        service.config = {.command = '"' + (folder / program).native() + '"', .restart_after = {7}};
        return service;
    }
    // Process number 0 means that the service is registered but doesn't run.
    bool runs(const std::string& name) { return pc.status(name).value().process != 0; }
    // The text is empty on success. As HasSubstr("") matches every text, the tables below check
    // has_value() as well.
    std::string why(const auto& result) { return result ? "" : result.error().text; }
    // `event` happens once, when the installer has waited for so long.
    void after(Clock::duration time, std::function<void()> event) {
        // The time counts from the call of after(), but it is looked at only when the installer
        // pauses. The event is emptied before it is called, so it can't happen twice, and an empty
        // one is skipped.
        pc.on_pause = [=, then = Clock::now() + time](auto&) mutable {
            if (event && Clock::now() >= then) std::exchange(event, nullptr)();
        };
    }
};

TEST_F(Installing, KeepsOneOldServiceAndRemovesTheOthers) {
    // No old service is a success with an empty value, not an error.
    EXPECT_EQ(find_old_service(pc, false).value(), std::nullopt);

    add("QService");
    add("QZandrelClient", "qzandrel-client-service");
    pc.run(add("QZandrelService", "qzandrel-service"));
    // check_free only looks: nothing is done yet. It is find_old_service that removes the two that
    // don't run.
    EXPECT_TRUE(check_free(pc));
    EXPECT_THAT(pc.done, IsEmpty());
    EXPECT_EQ(find_old_service(pc, false).value().value().name, "QZandrelService") << "the one that runs";
    EXPECT_THAT(pc.done, UnorderedElementsAre("remove QService", "remove QZandrelClient"));

    pc = {};
    // Neither runs now, so the name decides.
    add("QZandrelService");
    add("QZandrelClient");
    EXPECT_EQ(find_old_service(pc, false).value().value().name, "QZandrelService") << "the later name";
}

TEST_F(Installing, TouchesNothingThatItCantTellApart) {
    // The three refusals build on each other: first two services run at once, then one of them has
    // a foreign command, then it is ours again but in the middle of stopping. The last line holds
    // for all three: nothing was changed.
    pc.run(add("QService"));
    pc.run(add("QZandrelService"));
    EXPECT_EQ(why(find_old_service(pc, false)), "две регистрации Running одновременно; миграция запрещена");
    pc.services["QZandrelService"] = {.config = {.command = "\"/usr/bin/other\""}};
    EXPECT_THAT(why(find_old_service(pc, false)), HasSubstr("служба работает не из целевого установленного образа"));
    add("QZandrelService").status.state = platform::service_stop_pending;
    EXPECT_THAT(why(find_old_service(pc, false)), HasSubstr("в переходном состоянии"));
    EXPECT_THAT(pc.done, IsEmpty());
}

TEST_F(Installing, WaitsForARegistrationThatIsBeingRemoved) {
    pc.run(add("QZandrelService"));
    // Removing a service that runs only marks it; the registration goes when its process ends.
    ASSERT_TRUE(pc.remove("QZandrelService"));
    EXPECT_EQ(why(check_free(pc)), "регистрация QZandrelService помечена на удаление; миграция запрещена");
    // 100 is the number of the first process started in a fresh `pc`. check_free refuses at once,
    // while find_old_service is still waiting after 50 seconds and then finds nothing.
    after(50s, [&] { pc.end(100); });
    EXPECT_EQ(find_old_service(pc, false).value(), std::nullopt);
}

TEST_F(Installing, StopsTheOldServiceUnlessSomebodyWorksOverIt) {
    // `process` is how the old service behaves, and `event` is what happens to it after `time`. An
    // empty `failure` means that stopping must succeed; `still_runs` is what must be true
    // afterwards.
    struct Case {
        const char* what;
        Process process;
        std::string failure;
        bool still_runs = false;
        Clock::duration time{};
        std::function<void()> event = {};
    };
    const auto end = [&] { pc.end(100); };
    // The same registration gets a new process, so the end of number 100 doesn't mean that the
    // service has stopped.
    const auto start_again = [&] {
        pc.end(100);
        pc.run(pc.services["QService"]);
    };
    const auto listen = [&] { pc.processes.at(100).silent = false; };
    // Some cases differ only in the event. A stubborn process that ends after 40 seconds is a
    // success, and without that event a failure. One that hangs is a success when it is ended
    // after 4 minutes; otherwise the installer gives up and leaves it running.
    for (const auto& [what, process, failure, still_runs, time, event] : {
             Case{"makes room", {}, ""},
             Case{"takes its time to end", {.stubborn = true}, "", false, 40s, end},
             Case{"never ends", {.stubborn = true}, "выход закреплённого P1 не подтверждён"},
             Case{"is started again", {.stubborn = true}, "новое поколение SCM", false, 1s, start_again},
             Case{"has a session", {.busy = true}, "служба занята активным сеансом", true},
             Case{"hangs, and its manager ends it", {.hangs = true}, "", false, 4min, end},
             Case{"doesn't answer an installer alone", {.hangs = true}, "no answer", true},
             Case{"is too old to be asked", {.ready = false}, ""},
             Case{"is too old, and still starting", {.ready = false, .silent = true}, "", false, 20s, listen},
             Case{"takes no orders", {.ready = false, .silent = true}, "ControlStop (Some(1061))", true},
         }) {
        SCOPED_TRACE(what);
        // Starts the numbering at 100 again, on which the events above rely.
        pc = {};
        pc.run(add("QService"), process);
        const auto old = find_old_service(pc, false).value().value();
        // Only a busy service is refused beforehand. That another one hangs or takes no orders
        // shows only when it is to be stopped.
        EXPECT_EQ(check_free(pc).has_value(), !process.busy);
        after(time, event);
        const auto stopped = stop_old_service(pc, old);
        EXPECT_THAT(why(stopped), HasSubstr(failure));
        EXPECT_EQ(stopped.has_value(), failure.empty());
        EXPECT_EQ(install::still_runs(pc, old), still_runs);
    }
}

TEST_F(Installing, LeavesAServiceThatIsNoLongerTheOneItFound) {
    pc.run(add("QService"));
    const auto old = find_old_service(pc, false).value().value();
    // `old` still holds the configuration as it was found. Somebody has changed it since, so the
    // service must be left alone, and running.
    pc.services["QService"].config.automatic = false;
    EXPECT_THAT(why(stop_old_service(pc, old)), HasSubstr("исходная config изменилась"));
    EXPECT_TRUE(still_runs(pc, old));
}

TEST_F(Installing, EndsTheHelpersOfTheServiceAndLeavesWhatPeopleHaveStarted) {
    pc.run(add("QService"));
    // 7 has no service as its parent, and 8 belongs to 7, so both stay although they run the same
    // image. 9 is a child of the service, number 100, and has to go with it.
    pc.processes[7] = {.program = image, .busy = true};  // a person's own
    pc.processes[8] = {.program = image, .parent = 7};
    pc.processes[9] = {.program = image, .parent = 100};  // hangs
    const auto begin = Clock::now();
    EXPECT_TRUE(stop_old_service(pc, find_old_service(pc, false).value().value()));
    EXPECT_THAT(pc.processes, UnorderedElementsAre(Key(7), Key(8)));
    EXPECT_LT(Clock::now() - begin, 5s) << "meanwhile the PC is without its service";
}

TEST_F(Installing, HasTheNewServiceProveItselfOrTheOldOneRunAgain) {
    // Makes a start that succeeds, with a process that behaves as given.
    const auto as = [](Process process) {
        return [=](FakeServices& pc, Service& service) { pc.run(service, process); };
    };
    struct Case {
        const char* what;
        std::function<void(FakeServices&, Service&)> start;
        std::string failure;
    };
    for (const auto& [what, start, failure] : {
             Case{"is ready", as({}), ""},
             Case{"ends at once", [](auto&, auto&) {}, "SCM не подтвердил Running"},
             Case{"never comes up",
                  [](auto&, auto& service) { service.status.state = platform::service_start_pending; },
                  "SCM не подтвердил Running"},
             Case{"ends before it is ready",
                  [&](auto& pc, auto& service) {
                      // The process runs but isn't ready, and ends after 5 seconds. That must be
                      // told apart from one that lives on and never gets ready.
                      pc.run(service, {.ready = false});
                      after(5s, [&] { pc.end(service.status.process); });
                  },
                  "служба покинула Running до готовности"},
             Case{"crashes soon after",
                  [&](auto& pc, auto& service) {
                      // Ready at once, gone after 2 seconds: being ready isn't enough,
                      // start_service has to go on watching for a while.
                      pc.run(service);
                      after(2s, [&] { pc.end(service.status.process); });
                  },
                  "служба завершилась сразу после запуска"},
             Case{"never gets ready", as({.ready = false}), "готовность не подтверждена"},
             Case{"never gets ready nor ends", as({.ready = false, .stubborn = true}), "готовность не подтверждена"},
             Case{"is another program", as({.program = "/usr/bin/other"}), "P2/image не подтверждены"},
             Case{"is registered otherwise by then",
                  [](auto& pc, auto& service) {
                      // The process itself is fine; only the registration no longer is what
                      // register_service wrote.
                      pc.run(service);
                      service.config.automatic = false;
                  },
                  "регистрация изменилась"},
         })
        for (const auto* old_name : {"QService", "QZandrelService"}) {
            SCOPED_TRACE(std::string(what) + " after " + old_name);
            // With QZandrelService as the old name, the installation also moves the registration
            // to QService, and going back has to move it again.
            pc = {};
            pc.run(add(old_name));
            const auto old = find_old_service(pc, false).value();
            ASSERT_TRUE(stop_old_service(pc, *old));
            // Set only after the old service has been stopped, so that the case concerns the new
            // one alone.
            pc.on_start = start;
            ASSERT_TRUE(register_service(pc, image, old));
            EXPECT_THAT(pc.services, ElementsAre(Key("QService")));
            const auto started = start_service(pc, image);
            EXPECT_THAT(why(started), HasSubstr(failure));
            EXPECT_EQ(started.has_value(), failure.empty());
            if (started) continue;

            // The way back gets the usual start again, since the trouble of the case belongs to
            // the new program, not to the old one.
            pc.on_start = FakeServices().on_start;
            EXPECT_TRUE(stop_new_service(pc));
            EXPECT_TRUE(restore_old_service(pc, old));
            EXPECT_THAT(pc.services, ElementsAre(Key(old_name)));
            // The whole configuration has to be as it was found, restart_after included.
            EXPECT_EQ(pc.config(old_name), old->config);
            EXPECT_TRUE(runs(old_name));
        }
}

TEST_F(Installing, StartsTheOldServiceAgainWhateverElseFails) {
    for (const auto* old_name : {"QService", "QZandrelService"})
        for (const auto fails : {&FakeServices::disk_is_full, &FakeServices::systemd_fails}) {
            SCOPED_TRACE(old_name);
            pc = {};
            pc.run(add(old_name));
            const auto old = find_old_service(pc, false).value();
            ASSERT_TRUE(stop_old_service(pc, *old));
            // The failure begins once the old service is down and lasts to the end, so the way
            // back has to manage with it too.
            pc.*fails = true;
            // Either step may be the one that fails; if registering does, && skips the start.
            EXPECT_FALSE(register_service(pc, image, old) && start_service(pc, image));
            EXPECT_TRUE(stop_new_service(pc));
            EXPECT_TRUE(restore_old_service(pc, old));
            EXPECT_TRUE(runs(old_name));
        }
}

TEST_F(Installing, AServiceRestartsAfterCrashesAlsoWhereAnUndoingWasKilled) {
    pc.run(add("QService"));
    // As if an earlier undoing had got this far and was killed. What find_old_service sees next is
    // therefore a registration that stop_new_service has already been at.
    ASSERT_TRUE(stop_new_service(pc));
    const auto old = find_old_service(pc, true).value();
    pc.disk_is_full = true;
    // The service starts although its configuration can't be written. The next call, with room on
    // the disk, has to make up for the missing restarts.
    EXPECT_TRUE(restore_old_service(pc, old));
    EXPECT_TRUE(runs("QService")) << "above all";
    pc.disk_is_full = false;
    EXPECT_TRUE(restore_old_service(pc, old));
    EXPECT_THAT(pc.config("QService")->restart_after, Not(IsEmpty()));
}

TEST_F(Installing, IsContentWithAServiceThatTheManagerHasStarted) {
    ASSERT_TRUE(register_service(pc, image, {}));
    // Started behind the installer's back, before start_service is called: that must neither fail
    // nor need a second start.
    pc.run(pc.services["QService"]);
    EXPECT_TRUE(start_service(pc, image));
}

TEST_F(Installing, LeavesWhatItFoundWhenNoServiceRanBefore) {
    ASSERT_TRUE(register_service(pc, image, {}));
    EXPECT_TRUE(stop_new_service(pc));
    EXPECT_TRUE(restore_old_service(pc, {}));
    EXPECT_THAT(pc.services, IsEmpty());
    // Without an old service nothing needs the manager any more, so it ends, and last of all.
    EXPECT_EQ(pc.done.back(), "end manager");

    // Registered but not running: the way back restores the registration and leaves it stopped.
    add("QService");
    const auto old = find_old_service(pc, false).value();
    ASSERT_TRUE(register_service(pc, image, old));
    ASSERT_TRUE(start_service(pc, image));
    EXPECT_TRUE(stop_new_service(pc));
    EXPECT_TRUE(restore_old_service(pc, old));
    EXPECT_EQ(pc.config("QService"), old->config);
    EXPECT_FALSE(runs("QService"));
    // The only difference is the `true`, for an installation that was killed. There a stopped
    // service doesn't mean that it was stopped before, so it is started.
    EXPECT_TRUE(restore_old_service(pc, find_old_service(pc, true).value()));
    EXPECT_TRUE(runs("QService")) << "an installation that was killed had stopped it";
}

}  // namespace
}  // namespace qz::install
