// How timings are summed up: the part of perf.h without threads, clocks or switches.
#pragma once
#include <array>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"

namespace qz::perf {

struct Stage {
    // 0 µs, then 32 equal steps for each power of two of microseconds, and last what took over 10 s.
    static constexpr std::size_t over = 769;
    std::array<std::uint64_t, over + 1> buckets{};
    std::uint64_t count = 0;
    Clock::duration total{}, longest{};

    void add(Clock::duration time);
    std::string percentile(unsigned percent) const;  // "≤0.031" in milliseconds: the upper edge of its bucket
};

struct Report {
    std::map<std::string_view, Stage> stages;
    std::map<std::string_view, std::uint64_t> gauges;
    std::optional<Stage> overflow;  // samples of names that found 64 others
    Instant start, end;

    std::uint64_t samples() const;
};

// Reports that were dropped since the process started.
struct Losses {
    std::uint64_t queue_full = 0, unavailable = 0, samples = 0;
};

std::string text_of(const Report& report, const Losses& losses);

// One window after the other; the call that finds a window 5 s old closes it and gets its report.
class Book {
public:
    std::optional<Report> record(std::string_view stage, Clock::duration time, Instant now);
    std::optional<Report> gauge(std::string_view name, std::uint64_t value, Instant now);

private:
    void open(Instant now);
    std::optional<Report> close_if_due(Instant now);
    std::optional<Report> window_;
};

}  // namespace qz::perf
