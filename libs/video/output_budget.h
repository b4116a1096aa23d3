// How many bytes a picture of the automatic mode may take, so that it is not long on its way.
#pragma once
#include <algorithm>
#include <cstdint>
#include <optional>

#include "base/clock.h"
#include "pixels/size.h"

namespace qz::picture {

class OutputBudget {
public:
    OutputBudget(Instant, std::uint32_t) {}

    std::optional<Size> admit_picture(Size picture, Instant, std::uint32_t, std::chrono::milliseconds) {
        return picture;
    }
    enum class Verdict { sent, held, smaller, hopeless };
    Verdict admit_unit(Size, Size, std::size_t, bool) { return Verdict::sent; }
    std::optional<Size> raster() const { return {}; }
    bool holding() const { return false; }

    std::uint64_t available(Instant, std::uint32_t bitrate) { return std::max(bitrate / 32u, 16'000u); }
};

}  // namespace qz::picture
