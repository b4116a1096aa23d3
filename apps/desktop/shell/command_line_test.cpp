#include "desktop/shell/command_line.h"

#include <gtest/gtest.h>

namespace qz::desktop {
namespace {

using As = Start::As;

TEST(CommandLine, SaysWhatTheProgramIsStartedFor) {
    const struct {
        std::vector<std::string> words;
        As as;
        std::string settings;
        bool hidden;
    } cases[]{
        {{}, As::window, "", false},
        {{"--tray", "--something"}, As::window, "", true},
        {{"--TRAY"}, As::window, "", false},
        {{"--import-config=a=b.json"}, As::import_settings, "a=b.json", false},
        {{"--export-config", "out.json"}, As::export_settings, "out.json", false},
        {{"--import-config=", "--install-service"}, As::installer, "", false},
        {{"--removal-failed=--tray"}, As::failed_removal, "", false},
    };
    for (const auto& [words, as, settings, hidden] : cases) {
        const auto start = read_command_line(words);
        ASSERT_TRUE(start);
        EXPECT_EQ(start->as, as);
        EXPECT_EQ(start->settings, settings);
        EXPECT_EQ(start->hidden, hidden);
    }
}

TEST(CommandLine, RefusesSettingsWithoutAFileAndTwoAtOnce) {
    const std::pair<std::vector<std::string>, std::string> cases[]{
        {{"--import-config="}, "после --import-config нужен путь к файлу"},
        {{"--import-config", "--tray"}, "после --import-config нужен путь к файлу"},
        {{"--export-config"}, "после --export-config нужен путь к файлу"},
        {{"--export-config=a", "--import-config=b"}, "за один запуск — либо --import-config, либо --export-config"},
        {{"--export-config=a", "--export-config=a"}, "за один запуск — либо --import-config, либо --export-config"},
    };
    for (const auto& [words, text] : cases) {
        const auto start = read_command_line(words);
        ASSERT_FALSE(start);
        EXPECT_EQ(start.error().text, text);
    }
}

}  // namespace
}  // namespace qz::desktop
