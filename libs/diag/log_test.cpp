#include "diag/log.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include "support/scratch.h"

using namespace testing;
namespace qz {
namespace {

struct Log : Test {
    test::ScratchDir dir;
    test::ScratchVariable state{"QZ_CLIENT_DIR", dir.path()};
    std::filesystem::path current = dir / "logs/qz_diag_tests.log", previous = dir / "logs/qz_diag_tests.old.log";
};

TEST_F(Log, A_text_becomes_one_line_with_time_and_version) {
    diag("a\r\nb {}", 7);
    diag("");
    EXPECT_THAT(test::read_text(current),
                MatchesRegex("....-..-.. ..:..:.. 0\\.72a24 a  b 7\n....-..-.. ..:..:.. 0\\.72a24 \n"));
}

TEST_F(Log, Only_a_log_over_the_limit_makes_room) {
    test::write_text(current, "old");
    std::filesystem::resize_file(current, 0x100000);
    diag("fits");
    EXPECT_FALSE(exists(previous));
    diag("starts anew");
    EXPECT_THAT(test::read_text(previous), AllOf(StartsWith("old"), HasSubstr("fits")));
    EXPECT_THAT(test::read_text(current), AllOf(HasSubstr("starts anew"), Not(HasSubstr("fits"))));
}

TEST_F(Log, Processes_that_find_a_full_log_together_keep_its_history) {
    for (int round = 0; round < 20; ++round) {
        test::write_text(current, "history");
        std::filesystem::resize_file(current, 0x100001);
        int go[2];
        ASSERT_EQ(pipe(go), 0);
        for (int writer = 0; writer < 6; ++writer)
            if (fork() == 0) {
                close(go[1]);
                char none;
                (void)!read(go[0], &none, 1);
                diag("line");
                _exit(0);
            }
        close(go[0]);
        close(go[1]);
        while (wait(nullptr) > 0) {
        }
        ASSERT_THAT(test::read_text(previous).substr(0, 7), "history") << "round " << round;
        const auto lines = test::read_text(current) + test::read_text(previous);
        ASSERT_EQ(std::count(lines.begin(), lines.end(), '\n'), 6);
    }
}

TEST_F(Log, A_sink_gets_the_text_as_it_was_and_the_file_does_too) {
    std::vector<std::string> got;
    forward_log([&](std::string_view text) { got.emplace_back(text); });
    diag("a\nb");
    forward_log(nullptr);
    diag("c");
    EXPECT_THAT(got, ElementsAre("a\nb"));
    EXPECT_THAT(test::read_text(current), AllOf(HasSubstr("a b\n"), HasSubstr("c\n")));
}

TEST_F(Log, A_desktop_program_logs_among_the_users_data) {
    test::ScratchVariable no_state("QZ_CLIENT_DIR", std::nullopt), user("LOCALAPPDATA", dir / "user");
    diag("here");
    EXPECT_THAT(test::read_text(dir / "user/Q-Zandrel/logs/qz_diag_tests.log"), HasSubstr("here"));
}

}  // namespace
}  // namespace qz
