// A new release on its way from the owner's PC to a person's.
#include <gmock/gmock.h>

#include "platform/service_manager.h"
#include "support/client.h"
#include "support/road.h"

using namespace qz;
using namespace testing;
using Notice = event::UpdateNotice;

namespace {

struct Updates : Test {
    // Only a protected state folder holds updates.
    test::ScratchDir releases;
    test::ScratchVariable offered{"QZ_RELEASES", releases.path()}, protect{"QZ_HARDEN_STATE", "1"};
    test::Servers servers;
    test::Service pc{servers.control()};
    const std::filesystem::path started = releases / "started";

    void SetUp() override {
        const test::ScratchVariable root("QZ_PLATFORM_ROOT", pc.folder.path());
        const auto programs = platform::own_image().parent_path();
        std::filesystem::create_directories(pc.folder / "programs/Q-Zandrel");
        ASSERT_TRUE(platform::create_service("QService", {.command = '"' + (programs / "q-service").string() + '"'}));

        test::write_text(releases / "program",
                         fmt::format("#!/bin/sh\necho \"$@\" > '{}'\nexit 5\n", started.native()));
        const auto build = programs.parent_path();
        ASSERT_EQ(
            std::system(fmt::format("'{0}/../scripts/sign-release.sh' '{1}/program' 0.73 '{1}' client '{0}/trust'",
                                    build.native(), releases.path().native())
                            .c_str()),
            0);
    }
};

TEST_F(Updates, AnOfferGivesWayToASessionAndComesAgain) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root for a protected state folder";
    const auto person = pc.window(Role::Client);
    person->send(command::SetAccessPassword{SecretText("open sesame")});
    ASSERT_TRUE(test::told(*person, "Пароль доступа задан"));
    test::Client window(pc, {}, {"DBUS_SESSION_BUS_ADDRESS=disabled:"});
    ASSERT_TRUE(test::soon([&] { return window.offers("confirm"); }));
    const auto admin = pc.window(Role::Admin);
    const auto session = test::enter(*admin, fmt::format("127.0.0.1:{}", pc.lan_port));
    EXPECT_TRUE(test::soon([&] { return window.offers("end") && !window.offers("confirm"); }));
    admin->send(command::Hangup{session});
    EXPECT_TRUE(test::soon([&] { return window.offers("confirm"); }));
}

TEST_F(Updates, APersonAsksForTheNewRelease) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root for a protected state folder";
    const auto person = pc.window(Role::Client);
    const auto reaches = [&](Notice::State state) {
        return person->wait<Notice>([&](const Notice& notice) { return notice.state == state; });
    };
    person->send(command::UpdateCheck{});
    const auto offer = reaches(Notice::offer);
    ASSERT_TRUE(offer);
    EXPECT_EQ(std::tuple(offer->offered, offer->progress), std::tuple("0.73", 0));

    // The look that found it may not have ended yet.
    EXPECT_TRUE(test::soon([&] {
        person->send(command::UpdateApply{});
        return person->wait<Notice>([](const Notice& notice) { return notice.state == Notice::downloading; }, 1s)
            .has_value();
    }));
    EXPECT_TRUE(reaches(Notice::checking));
    EXPECT_TRUE(reaches(Notice::installing));
    EXPECT_EQ(reaches(Notice::failed).value_or(Notice()).note,
              "Установщик завершился до остановки службы (5). Обновление не применено");
    EXPECT_THAT(test::read_text(started), HasSubstr(" --install-service --quiet"));
}

}  // namespace
