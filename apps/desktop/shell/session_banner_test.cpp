#include "desktop/shell/session_banner.h"

#include <gmock/gmock.h>

namespace qz::desktop {
namespace {

TEST(SessionBanner, TellsTheMostThatSpecialistsDoHere) {
    WindowState state{.linked = true};
    EXPECT_FALSE(session_banner(state));
    state.sessions = {{.name = "Анна", .rights = 1}, {.name = " \n", .rights = 1}};
    EXPECT_EQ(session_banner(state)->mode, 1);
    EXPECT_THAT(session_banner(state)->names, testing::ElementsAre("Анна", "Специалист"));
    state.sessions[1].rights = 3;
    EXPECT_EQ(session_banner(state)->mode, 0);
    state.files_on_their_way = {"отчёт.txt"};
    EXPECT_EQ(session_banner(state)->mode, 2);
    state.linked = false;
    EXPECT_FALSE(session_banner(state));
}

}  // namespace
}  // namespace qz::desktop
