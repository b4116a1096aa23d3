// What a desktop feed asks of its encoder, and the rules that follow from it. The loops that capture, encode and
// pace all take them from here.
#pragma once
#include <chrono>
#include <cstdint>
#include <optional>

#include "pixels/size.h"

namespace qz::picture {

inline constexpr std::uint32_t most_bitrate = 30'000'000;  // that pictures take
// What a faster road carries makes them finer sooner, up to here.
inline constexpr std::uint32_t fastest_road = 80'000'000;
inline constexpr std::uint32_t longest_picture_ms = 1000;  // that anybody waits for a viewer's decoder

// The automatic mode's wish. A new feed begins with these values.
struct Limits {
    std::uint32_t frame_ms = 33, width = 1920, height = 1080, bitrate = 2'400'000;  // the size is for what moves

    bool operator==(const Limits&) const = default;
};

struct Settings {
    enum Mode : std::uint8_t { automatic, best_picture, least_data, fastest };

    std::uint8_t mode = automatic;
    std::optional<Limits> limits;              // what the automatic mode aims at; the fixed ones ignore it
    std::optional<std::uint32_t> bitrate_cap;  // for the fixed modes
    bool rich_picture = false;                 // all viewers have a direct path
    bool chroma444 = false;                    // add the second stream of full-chroma video
    bool tall = false;                         // the viewers take pictures that are higher than usual ones
    std::uint32_t picture_ms = 0;              // that the slowest viewer needs for each; 0: all keep up

    bool operator==(const Settings&) const = default;
};

// Limits within what the encoders accept.
Limits clamped(Limits limits);

std::chrono::milliseconds frame_interval(const Settings& settings);
std::uint32_t bit_rate(const Settings& settings, Size picture);
std::uint32_t key_interval(const Settings& settings);         // frames from one key frame to the next
Size largest_picture(const Settings& settings, Size screen);  // what to scale captured pictures down to
Size moving_size(const Settings& settings, Size picture);     // and those that move too much for the road

// Whether this process may use full-chroma video at all: QZ_CHROMA444 is "1".
bool chroma444_allowed();

}  // namespace qz::picture
