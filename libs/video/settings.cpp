#include "video/settings.h"

#include <algorithm>
#include <cmath>

#include "platform/places.h"
#include "video/picture.h"

namespace qz::picture {
namespace {

// Bits that each pixel of each picture may take.
struct Share {
    double direct, relayed;  // with and without a rich picture
    double rate;             // pictures in a second
};
Share share(std::uint8_t mode) {
    constexpr double usual = 1000.0 / 33;
    switch (mode) {
        case Settings::best_picture:
            return {0.2, 0.15, usual};
        case Settings::least_data:
            return {0.1, 0.065, usual};
        case Settings::fastest:
            return {0.1, 0.163, 20};
        default:
            return {0.12, 0.08, usual};
    }
}

// A screen that is hardly larger is sent as it is: scaling would blur every letter and save little.
constexpr double worth_scaling = 0.94;

// As many pixels as `usual` has, for a screen of any shape.
Size shaped(Size usual, Size screen, std::uint32_t rows = largest_codable.height) {
    const double factor = std::sqrt(double(usual.area()) / double(screen.area()));
    const Size most =
        factor >= (usual == largest_codable ? 1 : worth_scaling)
            ? screen
            : Size{std::uint32_t(std::ceil(screen.width * factor)), std::uint32_t(std::ceil(screen.height * factor))};
    return {std::min(most.width, largest_codable.width), std::min(most.height, rows)};
}

constexpr std::uint32_t least_bitrate = 400'000;  // of the fixed modes

}  // namespace

Limits clamped(Limits limits) {
    return {std::clamp(limits.frame_ms, 16u, 200u), std::clamp(limits.width, 2u, 1920u),
            std::clamp(limits.height, 2u, 1080u), std::clamp(limits.bitrate, 200'000u, fastest_road)};
}

std::chrono::milliseconds frame_interval(const Settings& settings) {
    const auto wanted = settings.mode == Settings::automatic && settings.limits ? settings.limits->frame_ms
                        : settings.mode == Settings::fastest                    ? 16
                                                                                : 33;
    return std::chrono::milliseconds(std::max(wanted, settings.picture_ms));
}

std::uint32_t bit_rate(const Settings& settings, Size picture) {
    if (settings.mode == Settings::automatic && settings.limits) return settings.limits->bitrate;
    const auto [direct, relayed, rate] = share(settings.mode);
    const auto wanted = picture.width * (settings.rich_picture ? direct : relayed) * picture.height * rate;
    const auto bits = std::uint32_t(std::clamp<double>(wanted, least_bitrate, most_bitrate));
    if (settings.mode == Settings::automatic || !settings.bitrate_cap) return bits;
    return std::min(bits, std::max(*settings.bitrate_cap, least_bitrate));
}

std::uint32_t key_interval(const Settings& settings) {
    return settings.mode == Settings::automatic && settings.limits ? 1200 : 150;
}

Size largest_picture(const Settings& settings, Size screen) {
    const bool saves = settings.mode == Settings::least_data || settings.mode == Settings::fastest;
    return shaped(saves ? Size{1920, 1080} : largest_codable, screen,
                  settings.tall ? most_rows : largest_codable.height);
}

Size moving_size(const Settings& settings, Size picture) {
    if (settings.mode == Settings::fastest) return shaped({1280, 720}, picture);
    if (settings.mode != Settings::automatic || !settings.limits) return largest_picture(settings, picture);
    return shaped({settings.limits->width, settings.limits->height}, picture);
}

bool chroma444_allowed() {
    static const bool allowed = platform::variable("QZ_CHROMA444") == "1";
    return allowed;
}

}  // namespace qz::picture
