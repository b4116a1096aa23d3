#include "video/changes.h"

#include <gtest/gtest.h>

#include <random>

namespace qz::picture {
namespace {

TEST(Watcher, DetailIsEveryStepWithinItsBlocks) {
    constexpr Size size{44, 38};  // with blocks that are cut off
    std::mt19937 random(1);
    Bytes picture(size.yuv_bytes());
    for (auto& byte : picture) byte = std::uint8_t(random());
    int detail = 0;
    for (std::uint32_t y = 0; y + 1 < size.height; ++y)
        for (std::uint32_t x = 0; x + 1 < size.width; ++x) {
            if (x % 16 == 15 || y % 16 == 15) continue;
            const auto* at = &picture[y * size.width + x];
            detail += std::abs(at[0] - at[1]) + std::abs(at[0] - at[size.width]);
        }
    Watcher watcher(size);
    EXPECT_EQ(watcher.compare(picture).detail, detail);
}

}  // namespace
}  // namespace qz::picture
