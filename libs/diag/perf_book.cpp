#include "diag/perf_book.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <utility>

namespace qz::perf {
namespace {

constexpr auto window_length = 5s;
constexpr std::size_t most_names = 64;
constexpr std::uint64_t longest_micros = 10'000'000;

std::size_t bucket_of(Clock::duration time) {
    const std::uint64_t micros = std::chrono::ceil<std::chrono::microseconds>(time).count();
    if (micros == 0) return 0;
    if (micros > longest_micros) return Stage::over;
    const auto power = std::bit_width(micros) - 1;
    return 1 + 32 * power + ((micros << 5 >> power) - 32);
}

double millis(Clock::duration time) { return std::chrono::duration<double, std::milli>(time).count(); }

void append_stage(std::string& text, std::string_view name, const Stage& stage, double seconds) {
    if (!stage.count) return;
    text += fmt::format(" | {:.64}{}: {:.1f}/с n={} avg {:.2f} p50 {} p95 {} p99 {} max {:.3f} мс overflow={}", name,
                        name.size() > 64 ? "…" : "", stage.count / seconds, stage.count,
                        millis(stage.total) / stage.count, stage.percentile(50), stage.percentile(95),
                        stage.count < 1000 ? "n/a(N<1000)" : stage.percentile(99), millis(stage.longest),
                        stage.buckets[Stage::over]);
}

}  // namespace

void Stage::add(Clock::duration time) {
    ++buckets[bucket_of(time)];
    ++count;
    total += time;
    longest = std::max(longest, time);
}

std::string Stage::percentile(unsigned percent) const {
    const auto target = std::max<std::uint64_t>(1, (percent * count + 99) / 100);
    std::uint64_t seen = 0;
    std::size_t bucket = 0;
    while (bucket < over && (seen += buckets[bucket]) < target) ++bucket;
    if (bucket == 0) return "≤0.000";
    if (bucket == over) return ">10000";
    const std::uint64_t power = (bucket - 1) / 32, step = (bucket - 1) % 32 + 1;
    const std::uint64_t micros = (1ull << power) - 1 + ((step << power) + 31) / 32;
    return fmt::format("≤{:.3f}", std::min(micros, longest_micros) / 1000.0);
}

std::uint64_t Report::samples() const {
    std::uint64_t sum = overflow ? overflow->count : 0;
    for (const auto& [name, stage] : stages) sum += stage.count;
    return sum;
}

std::string text_of(const Report& report, const Losses& losses) {
    const double seconds = std::max(0.001, std::chrono::duration<double>(report.end - report.start).count());
    auto text = fmt::format(
        "perf за {:.1f} с: report_lost={} report_queue_full={} report_unavailable={} report_lost_samples={} "
        "stage_overflow={}",
        seconds, losses.queue_full + losses.unavailable, losses.queue_full, losses.unavailable, losses.samples,
        report.overflow ? report.overflow->count : 0);
    for (const auto& [name, value] : report.gauges)
        text += fmt::format(" | {:.64}{}={}", name, name.size() > 64 ? "…" : "", value);
    for (const auto& [name, stage] : report.stages) append_stage(text, name, stage, seconds);
    if (report.overflow) append_stage(text, "[stage overflow]", *report.overflow, seconds);
    return text;
}

std::optional<Report> Book::record(std::string_view name, Clock::duration time, Instant now) {
    open(now);
    auto stage = window_->stages.find(name);
    if (stage == window_->stages.end() && window_->stages.size() < most_names)
        stage = window_->stages.try_emplace(name).first;
    if (stage != window_->stages.end())
        stage->second.add(time);
    else
        (window_->overflow ? *window_->overflow : window_->overflow.emplace()).add(time);
    return close_if_due(now);
}

std::optional<Report> Book::gauge(std::string_view name, std::uint64_t value, Instant now) {
    open(now);
    if (window_->gauges.size() < most_names || window_->gauges.contains(name)) window_->gauges[name] = value;
    return close_if_due(now);
}

void Book::open(Instant now) {
    if (!window_) window_.emplace().start = now;
}

std::optional<Report> Book::close_if_due(Instant now) {
    if (now - window_->start < window_length) return std::nullopt;
    window_->end = now;
    return std::exchange(window_, std::nullopt);
}

}  // namespace qz::perf
