#include "desktop/shell/session_banner.h"

#include <gmock/gmock.h>

namespace qz::desktop {
namespace {

TEST(SessionBanner, TellsTheMostThatSpecialistsDoHere) {
    WindowState state{.linked = true};
    EXPECT_FALSE(session_banner(state));
    state.sessions = {{.name = "Анна", .rights = 1}, {.name = " \n", .number = "620137204", .rights = 1}};
    EXPECT_EQ(session_banner(state)->what, "просмотр");
    EXPECT_EQ(session_banner(state)->who, "\u2068«Анна»\u2069, 620 137 204 · \u2068Специалист\u2069");
    state.sessions[1].rights = 3;
    EXPECT_EQ(session_banner(state)->what, "управление");
    state.files_on_their_way = {"отчёт.txt"};
    EXPECT_EQ(session_banner(state)->what, "обмен файлами");
    state.linked = false;
    EXPECT_FALSE(session_banner(state));
}

}  // namespace
}  // namespace qz::desktop
