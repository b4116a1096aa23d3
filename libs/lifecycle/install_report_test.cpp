#include "lifecycle/install_report.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include "support/run.h"
#include "support/scratch.h"

namespace qz::lifecycle {
namespace {

using namespace testing;

struct InstallReportTest : Test {
    test::ScratchDir dir;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()};
    Loop loop;

    // What arrives when the installer's arguments are those that `change` makes of the right one.
    std::string arrives(std::string_view text, auto change) {
        auto report = InstallReport::open(loop).value();
        report_install_failure(change(report.argument()), text);
        return test::drive(loop, report.read(std::uint32_t(getpid())), true);
    }
    std::string arrives(std::string_view text) {
        return arrives(text, [](auto ticket) { return std::vector<std::string>{"--quiet", ticket}; });
    }
};

TEST_F(InstallReportTest, TheStarterReadsTheReason) {
    EXPECT_EQ(arrives("нет места"), "нет места");
    EXPECT_EQ(arrives(""), "");
    EXPECT_EQ(arrives(std::string(16336, 'x')), std::string(16336, 'x'));
    std::string letters = "a";
    while (letters.size() < 20'000) letters += "я";
    EXPECT_EQ(arrives(letters), letters.substr(0, 16335) + "… [диагностика сокращена]");
}

TEST_F(InstallReportTest, OnlyTheInstallerIsHeardAndOnlyWithItsTicket) {
    const auto twice = [](auto ticket) { return std::vector<std::string>{ticket, ticket}; };
    const auto other = std::uint32_t(getpid()) + 1;
    const auto other_server = [&](auto ticket) {
        return std::vector<std::string>{
            fmt::format("--installer-report={}{}", other, ticket.substr(ticket.find('-', 15)))};
    };
    EXPECT_EQ(arrives("x", twice), "");
    EXPECT_EQ(arrives("x", other_server), "");
    auto report = InstallReport::open(loop).value();
    report_install_failure({report.argument()}, "x");
    EXPECT_EQ(test::drive(loop, report.read(other), true), "");
}

}  // namespace
}  // namespace qz::lifecycle
