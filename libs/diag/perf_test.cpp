#include "diag/perf_book.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

using namespace testing;
namespace qz::perf {
namespace {

TEST(Perf, Percentiles_name_the_upper_edge_of_their_bucket) {
    const std::pair<Clock::duration, const char*> cases[] = {
        {0ns, "≤0.000"},   {1ns, "≤0.001"},     {17us, "≤0.017"},      {31us, "≤0.031"},
        {100us, "≤0.101"}, {10s, "≤10000.000"}, {10s + 1ns, ">10000"},
    };
    for (const auto& [time, text] : cases) {
        Stage stage;
        stage.add(time);
        EXPECT_EQ(stage.percentile(95), text);
    }
    Stage mixed;
    for (int i = 0; i < 95; ++i) mixed.add(1us);
    for (int i = 0; i < 5; ++i) mixed.add(11s);
    EXPECT_EQ(mixed.percentile(95), "≤0.001");
    EXPECT_EQ(mixed.percentile(99), ">10000");
}

TEST(Perf, A_window_closes_with_the_first_sample_after_five_seconds) {
    Book book;
    const Instant start{};
    EXPECT_FALSE(book.gauge("rx.freeze.count", 3, start));
    EXPECT_FALSE(book.gauge("rx.freeze.count", 0, start));
    EXPECT_FALSE(book.record("ipc.write", 30us, start + 4999ms));
    auto report = book.record("ipc.write", 50us, start + 5s);
    ASSERT_TRUE(report);
    EXPECT_EQ(
        text_of(*report, {.queue_full = 1, .unavailable = 2, .samples = 9}),
        "perf за 5.0 с: report_lost=3 report_queue_full=1 report_unavailable=2 report_lost_samples=9 stage_overflow=0"
        " | rx.freeze.count=0 | ipc.write: 0.4/с n=2 avg 0.04 p50 ≤0.030 p95 ≤0.050 p99 n/a(N<1000) max 0.050 мс "
        "overflow=0");
    EXPECT_FALSE(book.record("ipc.write", 1us, start + 6s)) << "a new window has begun";
}

TEST(Perf, Names_beyond_the_64th_share_one_stage) {
    static const auto names = [] {
        std::array<std::string, 66> names;
        for (std::size_t i = 0; i < names.size(); ++i) names[i] = fmt::format("{:02}", i) + std::string(68, 'x');
        return names;
    }();
    Book book;
    for (const auto& name : names) book.record(name, 1ms, Instant{}), book.gauge(name, 1, Instant{});
    const auto report = book.gauge(names[0], 5, Instant{} + 5s);
    ASSERT_TRUE(report);
    EXPECT_EQ(report->gauges.size(), 64u);
    EXPECT_EQ(report->samples(), 66u);
    EXPECT_THAT(text_of(*report, {}),
                AllOf(HasSubstr("stage_overflow=2 | " + names[0].substr(0, 64) + "…=5 | "),
                      HasSubstr(" | [stage overflow]: 0.4/с n=2 "), Not(HasSubstr(names[64].substr(0, 64)))));
}

}  // namespace
}  // namespace qz::perf
