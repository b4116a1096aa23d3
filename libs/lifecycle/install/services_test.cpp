// Stopping the old service, starting the new one and going back, on a PC that exists only here.
#include <gmock/gmock.h>

#include "lifecycle/install/fake_services.h"
#include "lifecycle/install/new_service.h"
#include "records/trusted_files.h"

using namespace testing;
namespace qz::install {
namespace {

struct Installing : Test {
    FakeServices pc;
    const platform::Path folder = setup::install_dir(), image = folder / "q-service";

    FakeServices::Service& add(const std::string& name, const std::string& program = "q-service") {
        auto& service = pc.services[name];
        service.config = {.command = '"' + (folder / program).native() + '"', .restart_after = {7}};
        return service;
    }
    bool runs(const std::string& name) {
        const auto status = pc.status(name);
        return status && status->process && !pc.has_ended(status->process);
    }
    std::string why(const auto& result) { return result ? "" : result.error().text; }
};

TEST_F(Installing, OneOldServiceIsKeptAndTheOthersGo) {
    EXPECT_EQ(find_old_service(pc).value(), std::nullopt);

    add("QService", "q-service");
    add("QZandrelClient", "qzandrel-client-service");
    pc.run(add("QZandrelService", "qzandrel-service"));
    EXPECT_TRUE(check_registrations(pc));
    EXPECT_THAT(pc.done, IsEmpty());
    const auto old = find_old_service(pc).value();
    ASSERT_TRUE(old);
    EXPECT_EQ(old->name, "QZandrelService") << "the one that runs";
    EXPECT_THAT(pc.done, UnorderedElementsAre("remove QService", "remove QZandrelClient"));
}

TEST_F(Installing, NothingIsTouchedThatCantBeToldApart) {
    pc.run(add("QService"));
    pc.run(add("QZandrelService"));
    EXPECT_EQ(why(find_old_service(pc)), "две регистрации Running одновременно; миграция запрещена");
    pc.services["QZandrelService"] = {.config = {.command = "\"/usr/bin/other\""}, .status = {}};
    EXPECT_THAT(why(find_old_service(pc)), HasSubstr("служба работает не из целевого установленного образа"));
    add("QZandrelService").status.state = platform::service_stop_pending;
    EXPECT_THAT(why(find_old_service(pc)), HasSubstr("в переходном состоянии"));
    EXPECT_THAT(pc.done, IsEmpty());
}

TEST_F(Installing, TheOldServiceStopsUnlessSomebodyWorksOverIt) {
    struct Case {
        const char* what;
        FakeServices::Process process;
        std::string failure;
        bool still_runs;
    };
    for (const auto& [what, process, failure, still_runs] : std::initializer_list<Case>{
             {"makes room", {}, "", false},
             {"has a session", {.busy = true}, "busy", true},
             {"is too old to be asked", {.ready = false}, "", false},
             {"never ends", {.stubborn = true}, "выход закреплённого P1 не подтверждён", true},
         }) {
        SCOPED_TRACE(what);
        pc = {};
        pc.run(add("QService"), process);
        const auto old = find_old_service(pc).value().value();
        const auto stopped = stop_old_service(pc, old);
        EXPECT_THAT(why(stopped), HasSubstr(failure));
        EXPECT_EQ(stopped.has_value(), failure.empty());
        EXPECT_EQ(install::still_runs(pc, old), still_runs);
    }
}

TEST_F(Installing, AnotherProcessOfTheOldProgramsKeepsItFromBeingReplaced) {
    pc.run(add("QService"));
    pc.processes[7] = {.program = image, .parent = 1, .busy = true};  // started by hand
    const auto old = find_old_service(pc).value().value();
    EXPECT_THAT(why(stop_old_service(pc, old)), HasSubstr("живой host"));
    pc.processes[7].busy = false;
    EXPECT_TRUE(await_no_host(pc, 1s)) << "it makes room when it is asked";
}

TEST_F(Installing, ANewServiceProvesItselfOrTheOldOneRunsAgain) {
    const auto starts_as = [](FakeServices::Process process) {
        return [process](FakeServices& pc, FakeServices::Service& service) { pc.run(service, process); };
    };
    struct Case {
        const char* what;
        std::function<void(FakeServices&, FakeServices::Service&)> start;
        std::string failure;
    };
    for (const auto& [what, start, failure] : std::initializer_list<Case>{
             {"is ready", starts_as({}), ""},
             {"ends at once", [](auto&, auto&) {}, "SCM не подтвердил Running"},
             {"never comes up", [](auto&, auto& service) { service.status.state = platform::service_start_pending; },
              "SCM не подтвердил Running"},
             {"never gets ready", starts_as({.ready = false}), "готовность не подтверждена"},
             {"never gets ready nor ends", starts_as({.ready = false, .stubborn = true}), "готовность не подтверждена"},
             {"is another program", starts_as({.program = "/usr/bin/other"}), "P2/image не подтверждены"},
         })
        for (const auto* old_name : {"QService", "QZandrelService"}) {
            SCOPED_TRACE(std::string(what) + " after " + old_name);
            pc = {};
            pc.run(add(old_name));
            const auto old = find_old_service(pc).value();
            ASSERT_TRUE(stop_old_service(pc, *old));
            pc.on_start = start;
            ASSERT_TRUE(register_service(pc, image, old));
            EXPECT_EQ(pc.services.size(), 1u);
            const auto started = start_service(pc, image);
            EXPECT_THAT(why(started), HasSubstr(failure));
            EXPECT_EQ(started.has_value(), failure.empty());
            if (started) continue;

            pc.on_start = FakeServices().on_start;
            EXPECT_TRUE(stop_new_service(pc));
            EXPECT_TRUE(restore_old_service(pc, old));
            EXPECT_EQ(pc.services.size(), 1u);
            EXPECT_EQ(pc.config(old_name), old->config);
            EXPECT_TRUE(runs(old_name));
        }
}

TEST_F(Installing, AFirstServiceThatFailsLeavesNothing) {
    ASSERT_TRUE(register_service(pc, image, {}));
    EXPECT_TRUE(stop_new_service(pc));
    EXPECT_TRUE(restore_old_service(pc, {}));
    EXPECT_THAT(pc.services, IsEmpty());
    EXPECT_EQ(pc.done.back(), "end manager");
}

}  // namespace
}  // namespace qz::install
