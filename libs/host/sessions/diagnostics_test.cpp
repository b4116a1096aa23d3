#include "host/sessions/diagnostics.h"

#include <gmock/gmock.h>

namespace qz::host {
namespace {

using namespace testing;

TEST(Diagnostics, DescribeThisPc) {
    const auto card = collect_diagnostics();
    EXPECT_GT(card.memory_total_mb, card.memory_used_mb);
    EXPECT_GT(card.memory_used_mb, 0u);
    EXPECT_LE(card.cpu_percent, 100);
    EXPECT_GT(card.uptime_s, 0u);
    EXPECT_THAT(card.network, AnyOf("Нет активного IP подключения", ContainsRegex(" \\([0-9.]+\\)")));
    EXPECT_THAT(card.network, Not(HasSubstr("127.0.0.1")));
    EXPECT_THAT(card.disks, HasSubstr("% занято, "));
    EXPECT_THAT(card.processes, SizeIs(AllOf(Ge(1u), Le(10u))));
    EXPECT_THAT(card.processes, Each(MatchesRegex(".+ \\([0-9]+\\), [1-9][0-9]* МБ")));
    EXPECT_THAT(card.displays, Not(IsEmpty()));
}

}  // namespace
}  // namespace qz::host
