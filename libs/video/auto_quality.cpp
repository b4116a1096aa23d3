#include "video/auto_quality.h"

#include <algorithm>
#include <limits>

namespace qz::auto_quality {
namespace {

struct Rung {
    std::uint32_t width, height, frame_ms;
    std::uint64_t least_bitrate;
};
constexpr Rung ladder[] = {
    {1920, 1080, 16, 6'000'000}, {1920, 1080, 33, 4'000'000}, {1920, 1080, 50, 2'600'000},
    {1280, 720, 50, 600'000},    {960, 540, 66, 400'000},     {480, 270, 133, 200'000},
};
constexpr int last_rung = std::size(ladder) - 1;

constexpr std::uint64_t most_target = 30'000'000;
constexpr std::uint64_t fast_start = 12'000'000;  // where a fast link begins
constexpr std::uint64_t climb_wait = 10'000, fast_climb_wait = 1'000;
constexpr std::uint64_t silence_step = 4'000, longest_silence = 36'000;
constexpr std::uint64_t probe_up_rest = 30'000;

std::uint32_t capped(std::uint64_t value) {
    return std::uint32_t(std::min<std::uint64_t>(value, std::numeric_limits<std::uint32_t>::max()));
}

}  // namespace

std::uint64_t least_bitrate(int rung) { return ladder[std::clamp(rung, 0, last_rung)].least_bitrate; }

void AutoQuality::settle_rung() {
    target = std::clamp(target, least_target, most_target);
    while (rung < last_rung && ladder[rung].least_bitrate > target) {
        ++rung;
        on_rung = 0;
    }
    const auto carries = [this](int better) { return target * 100 >= ladder[better].least_bitrate * 130; };
    if (rung > 0 && on_rung >= (fast_link() ? fast_climb_wait : climb_wait) && carries(rung - 1)) {
        do --rung;
        while (fast_link() && rung > 0 && carries(rung - 1));
        on_rung = 0;
    }
    if (floor) rung = std::max(rung, *floor);
}

void AutoQuality::grow(std::optional<std::uint64_t> cap) {
    const auto old = target;
    std::uint64_t percent = 15;
    if (ramp_up)
        percent = fast_link() ? 100 : 50;
    else if (before_cut && target * 100 >= *before_cut * 90)
        percent = 5;  // near where it was too much
    auto next = target + std::max<std::uint64_t>(target * percent / 100, 50'000);
    if (ramp_up && fast_link()) next = std::max(next, fast_start);
    if (++growths >= growth_period) {
        growths = 0;
        if (period_started) growth_period = std::max(growth_period / 2, 6u);
        period_started = true;
        if (ceiling) *ceiling = *ceiling * 125 / 100;
    }
    if (capacity) {
        capacity = std::min(ceiling.value_or(*capacity) * 110 / 100, *capacity * 108 / 100);
        cap = *capacity * 75 / 100;
    }
    if (cap) next = std::min(next, *cap);
    target = std::max(next, target);
    if (ramp_up && fast_link() && old < fast_start && target >= fast_start)
        on_rung = std::max(on_rung, fast_climb_wait);
    if (before_cut && target > *before_cut) before_cut.reset();
}

void AutoQuality::end_probe_up() {
    if (probing_up) hold_off = probe_up_rest;
    probing_up = false;
    app_limited = probe_up = 0;
}

Change AutoQuality::report_silence(Clock::duration time) {
    silence += std::uint64_t(time / 1ms);
    end_probe_up();
    growing = on_rung = 0;
    if (silence > longest_silence) silence = silence_step;  // one cut is enough after a sleep
    for (; silence >= silence_step; silence -= silence_step) target = target * 80 / 100;
    settle_rung();
    return apply();
}

Change AutoQuality::apply(bool key_frame_wanted) {
    const auto& step = ladder[rung];
    Applied wanted{step.frame_ms, step.width, step.height, capped(target)};
    if (probing_up) wanted = {fast_link() ? 33u : 100u, 1920, 1080, wanted.bitrate};
    const bool geometry =
        wanted.width != applied.width || wanted.height != applied.height || wanted.frame_ms != applied.frame_ms;
    const std::uint64_t now = applied.bitrate;
    const bool near = now * 85 < target * 100 && target * 100 < now * 125;
    const bool changed = geometry || !near;
    if (changed) applied = wanted;
    return {applied, changed, key_frame_wanted};
}

FeedQuality feed_quality(std::span<const Viewer> viewers) {
    FeedQuality quality;
    for (const auto& viewer : viewers) {
        if (viewer.mode != 0) {
            quality.mode = quality.mode == 0 ? viewer.mode : std::min(quality.mode, viewer.mode);
            continue;
        }
        auto& limits = quality.limits;
        if (!limits) limits = viewer.applied;
        limits =
            Applied{std::max(limits->frame_ms, viewer.applied.frame_ms), std::min(limits->width, viewer.applied.width),
                    std::min(limits->height, viewer.applied.height), std::min(limits->bitrate, viewer.applied.bitrate)};
    }
    return quality;
}

EncoderBudget encoder_budget(std::span<const Viewer> viewers) {
    EncoderBudget budget;
    budget.rich_picture = !viewers.empty() && std::ranges::none_of(viewers, &Viewer::relayed);
    for (const auto& viewer : viewers)
        if (viewer.mode != 0 && viewer.capacity && viewer.path_up) {
            const auto share = capped(*viewer.capacity * 75 / 100);
            budget.bitrate_cap = std::min(budget.bitrate_cap.value_or(share), share);
        }
    return budget;
}

}  // namespace qz::auto_quality
