#include "video/auto_quality.h"

#include <algorithm>

namespace qz::auto_quality {
namespace {

struct Rung {
    std::uint32_t width, height, frame_ms;
    std::uint64_t least_bitrate;
};
constexpr Rung ladder[] = {
    {1920, 1080, 16, 6'000'000}, {1920, 1080, 33, 1'500'000}, {1280, 720, 50, 600'000},
    {960, 540, 66, 400'000},     {480, 270, 133, 0},
};
constexpr int last_rung = std::size(ladder) - 1;
constexpr int worst_floor = 2;  // for a slow PC

constexpr std::uint64_t reserve = 130;         // percent of a better rung's least bit rate, before it is climbed
constexpr Clock::duration rung_wait = 2s;      // another size costs a key frame
constexpr Clock::duration overload_wait = 4s;  // before the picture gets smaller
constexpr Clock::duration least_relief_wait = 5s, longest_relief_wait = 60s;  // before it may grow again

}  // namespace

void Ladder::climb(std::uint64_t bitrate, Instant now) {
    bitrate = std::clamp<std::uint64_t>(bitrate, least_bitrate, picture::fastest_road);
    int rung = rung_;
    while (rung < last_rung && ladder[rung].least_bitrate > bitrate) ++rung;
    while (rung > 0 && bitrate * 100 >= ladder[rung - 1].least_bitrate * reserve) --rung;
    rung = std::max(rung, floor_);
    if (rung == rung_) content_ = now;
    if (elapsed(content_, now) >= rung_wait) rung_ = rung;

    const auto& [width, height, frame_ms, least] = ladder[rung_];
    const Applied wanted{frame_ms, width, height, std::uint32_t(bitrate)},
        same{frame_ms, width, height, applied_.bitrate};
    const bool near = applied_.bitrate * 85ull < bitrate * 100 && bitrate * 100 < applied_.bitrate * 115ull;
    if (applied_ != same || !near) applied_ = wanted;
}

void Ladder::note_load(bool overloaded, Instant now) {
    if (!load_changed_ || overloaded != overloaded_) load_changed_ = now;
    overloaded_ = overloaded;
    const auto time = elapsed(*load_changed_, now);
    if (!overloaded && floor_ && time >= relief_wait_) {
        floor_ = 0;
        relieved_ = now;
    }
    if (!overloaded || time < overload_wait || floor_ == worst_floor) return;
    if (floor_ == 0)
        relief_wait_ = relieved_ && elapsed(*relieved_, now) < longest_relief_wait
                           ? std::min(2 * relief_wait_, longest_relief_wait)
                           : least_relief_wait;
    ++floor_;
    load_changed_ = now;
}

FeedQuality feed_quality(std::span<const Viewer> viewers) {
    FeedQuality quality;
    std::uint32_t best = 0;
    for (const auto& viewer : viewers) best = std::max(best, viewer.applied.bitrate);
    best = std::min(best, picture::most_bitrate);
    for (const auto& [mode, applied, relayed, picture_ms] : viewers) {
        if (applied.bitrate < best / 4) continue;
        quality.picture_ms = std::max(quality.picture_ms, picture_ms);
        if (mode != picture::Settings::automatic) {
            quality.mode = quality.mode == picture::Settings::automatic ? mode : std::min(quality.mode, mode);
            quality.bitrate_cap = std::min(quality.bitrate_cap.value_or(applied.bitrate), applied.bitrate);
            continue;
        }
        const auto limits = quality.limits.value_or(applied);
        quality.limits = {std::max(limits.frame_ms, applied.frame_ms), std::min(limits.width, applied.width),
                          std::min(limits.height, applied.height), std::min(limits.bitrate, applied.bitrate)};
    }
    quality.rich_picture = !viewers.empty() && std::ranges::none_of(viewers, &Viewer::relayed);
    return quality;
}

}  // namespace qz::auto_quality
