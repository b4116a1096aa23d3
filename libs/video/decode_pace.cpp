#include "video/decode_pace.h"

namespace qz::picture {
namespace {

constexpr auto too_long = 50ms;            // from then on it is no chance that a picture waits
constexpr std::uint32_t fast_enough = 16;  // for all that come

}  // namespace

void DecodePace::waited(Clock::duration time, std::size_t behind) {
    if (!picture_ms_ && time < too_long) return;
    // With time for those that wait already.
    const auto wanted = std::uint32_t(usual_ * (4 + behind) / 4 / 1ms);
    if (wanted < fast_enough)
        picture_ms_ = 0;
    else if (wanted > picture_ms_ || wanted * 5 < picture_ms_ * 4)
        picture_ms_ = wanted;
}

}  // namespace qz::picture
