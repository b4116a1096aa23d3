#include "video/changes.h"

#include <algorithm>

#include "pixels/bands.h"
#include "pixels/kernel.h"

namespace qz::picture {
namespace {

constexpr std::uint32_t block = 16;
constexpr std::uint32_t worth_a_look = 10;  // less than one changed block in so many did not scroll

struct Grid {
    explicit Grid(Size size) : across((size.width + block - 1) / block), down((size.height + block - 1) / block) {}
    std::uint32_t across, down;
};

// The edges of a block count to its neighbours.
std::uint32_t detail_of(const std::uint8_t* luma, Size size, std::uint32_t left, std::uint32_t top) {
    const auto width = std::min(block, size.width - left) - 1, height = std::min(block, size.height - top) - 1;
    std::uint32_t sum = 0;
    for (std::uint32_t y = 0; y < height; ++y) {
        const auto* row = luma + std::size_t(top + y) * size.width + left;
        for (std::uint32_t x = 0; x < width; ++x)
            sum += std::uint32_t(std::abs(row[x] - row[x + 1]) + std::abs(row[x] - row[x + size.width]));
    }
    return sum;
}

// Of a quarter of its pixels, which is enough to know it again.
std::uint64_t hash_of(ByteView row) {
    std::uint64_t hash = 0;
    for (std::size_t i = 0; i + 8 <= row.size(); i += 32) {
        hash = (hash ^ load_le<std::uint64_t>(&row[i])) * 0x9e3779b97f4a7c15;
        hash ^= hash >> 32;
    }
    return hash;
}

// Of the rows that changed, those that the last picture showed nowhere.
double share_of_new_rows(const std::vector<std::uint32_t>& blocks, ByteView before, ByteView now, Size size) {
    const auto across = Grid(size).across;
    auto left = across, right = 0u;
    for (const auto at : blocks) left = std::min(left, at % across), right = std::max(right, at % across + 1);
    left *= block, right = std::min(right * block, size.width);
    const auto top = blocks.front() / across * block;
    const auto bottom = std::min((blocks.back() / across + 1) * block, size.height);
    const auto row = [&](ByteView picture, std::uint32_t y) {
        return picture.subspan(std::size_t(y) * size.width + left, right - left);
    };
    std::vector<std::uint64_t> known;
    for (auto y = top; y < bottom; ++y) known.push_back(hash_of(row(before, y)));
    std::ranges::sort(known);
    std::uint32_t changed = 0, fresh = 0;
    for (auto y = top; y < bottom; ++y) {
        if (!std::memcmp(row(before, y).data(), row(now, y).data(), right - left)) continue;
        ++changed;
        fresh += !std::ranges::binary_search(known, hash_of(row(now, y)));
    }
    return changed ? double(fresh) / changed : 1;
}

}  // namespace

Changes Watcher::compare(ByteView picture) const {
    const Grid grid(size_);
    const std::size_t luma = size_.area(), chroma = luma / 4;
    std::vector<std::uint8_t> differs(std::size_t(grid.across) * grid.down, last_.empty());
    std::vector<std::int32_t> before(differs.size()), now(differs.size());

    const auto compare_row = [&](std::uint32_t y, std::size_t plane, std::uint32_t width, std::uint32_t samples) {
        const auto at = plane + std::size_t(y) * width;
        if (!std::memcmp(&last_[at], &picture[at], width)) return;
        auto* out = &differs[std::size_t(y / samples) * grid.across];
        for (std::uint32_t x = 0; x < width; x += samples)
            out[x / samples] |= std::memcmp(&last_[at + x], &picture[at + x], std::min(samples, width - x)) != 0;
    };
    pixels::run_bands(size_.height, [&](std::uint32_t first, std::uint32_t end) {
        for (auto row = (first + block - 1) / block; row * block < end; ++row) {
            for (auto y = row * block; !last_.empty() && y < std::min((row + 1) * block, size_.height); ++y) {
                compare_row(y, 0, size_.width, block);
                if (y % 2) continue;
                for (const auto plane : {luma, luma + chroma}) compare_row(y / 2, plane, size_.width / 2, block / 2);
            }
            pixels::run_kernel([&] {
                for (std::uint32_t x = 0; x < grid.across; ++x) {
                    const auto i = row * grid.across + x;
                    if (!differs[i]) continue;
                    now[i] = std::int32_t(detail_of(picture.data(), size_, x * block, row * block));
                    if (!last_.empty())
                        before[i] = std::int32_t(detail_of(last_.data(), size_, x * block, row * block));
                }
            });
        }
    });

    Changes changes{{}, detail_, 0};
    for (std::uint32_t i = 0; i < differs.size(); ++i) {
        if (!differs[i]) continue;
        changes.blocks.push_back(i);
        changes.detail += now[i] - before[i];
        changes.fresh += now[i];
    }
    if (!last_.empty() && changes.blocks.size() * worth_a_look > differs.size()) {
        const double share = share_of_new_rows(changes.blocks, last_, picture, size_);
        changes.fresh *= share;
        changes.scrolled = share < 0.5;
    }
    return changes;
}

void Watcher::keep(ByteView picture, const Changes& changes) {
    if (!changes.blocks.empty()) last_.assign(picture.begin(), picture.end());
    detail_ = changes.detail;
}

}  // namespace qz::picture
