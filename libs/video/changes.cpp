#include "video/changes.h"

#include <emmintrin.h>

#include <algorithm>
#include <numeric>
#include <utility>

#include "pixels/bands.h"

namespace qz::picture {
namespace {

constexpr std::uint32_t block = 16;
constexpr std::uint32_t worth_a_look = 10;  // less than one changed block in so many did not scroll

// The edges of a block count to its neighbours.
std::uint32_t detail_of(const std::uint8_t* luma, Size size, std::uint32_t left, std::uint32_t top) {
    const auto width = std::min(block, size.width - left) - 1, height = std::min(block, size.height - top) - 1;
    const auto* row = luma + std::size_t(top) * size.width + left;
    const auto* end = row + std::size_t(height) * size.width;
    std::uint32_t sum = 0;
    if (width == block - 1) {
        const auto load = [](const std::uint8_t* at) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(at)); };
        auto sums = _mm_setzero_si128(), now = load(row);
        // The last pixel has no neighbours here.
        const auto steps = [&](__m128i to) { return _mm_sad_epu8(_mm_slli_si128(now, 1), _mm_slli_si128(to, 1)); };
        for (; row != end; row += size.width) {
            const auto below = load(row + size.width);
            sums = _mm_add_epi64(sums, _mm_add_epi64(steps(_mm_srli_si128(now, 1)), steps(below)));
            now = below;
        }
        return std::uint32_t(_mm_cvtsi128_si32(_mm_add_epi64(sums, _mm_srli_si128(sums, 8))));
    }
    for (; row != end; row += size.width)
        for (std::uint32_t x = 0; x < width; ++x)
            sum += std::uint32_t(std::abs(row[x] - row[x + 1]) + std::abs(row[x] - row[x + size.width]));
    return sum;
}

// Of a quarter of its pixels, which is enough to know it again.
std::uint64_t hash_of(ByteView row) {
    std::array<std::uint64_t, 4> hashes{};  // side by side, since each step waits for the one before
    std::size_t i = 0;
    const auto take = [&](std::uint64_t& hash) {
        hash = (hash ^ load_le<std::uint64_t>(&row[i])) * 0x9e3779b97f4a7c15;
        hash ^= hash >> 32;
        i += 32;
    };
    while (i + 104 <= row.size())
        for (auto& hash : hashes) take(hash);
    while (i + 8 <= row.size()) take(hashes[0]);
    return hashes[0] + 3 * hashes[1] + 5 * hashes[2] + 7 * hashes[3];
}

// What is left of a block from afar.
void blur(Bytes& picture, ByteView from, std::size_t plane, std::uint32_t width, std::uint32_t height,
          std::uint32_t first, std::uint32_t side) {
    for (auto top = first; top < height; top += side)
        for (std::uint32_t left = 0; left < width; left += side) {
            const auto right = std::min(left + side, width), bottom = std::min(top + side, height);
            std::uint32_t sum = 0;
            for (auto y = top; y < bottom; ++y)
                for (auto x = left; x < right; ++x) sum += from[plane + std::size_t(y) * width + x];
            const auto mean = std::uint8_t(sum / ((right - left) * (bottom - top)));
            for (auto y = top; y < bottom; ++y)
                std::fill_n(&picture[plane + std::size_t(y) * width + left], right - left, mean);
        }
}

}  // namespace

Watcher::Watcher(Size size)
    : size_(size),
      across_((size.width + block - 1) / block),
      down_((size.height + block - 1) / block),
      details_(std::size_t(across_) * down_),
      differs_(details_.size()),
      now_(details_.size()) {}

// Of the rows that changed, those that the last picture showed nowhere.
double Watcher::share_of_new_rows(ByteView picture) {
    const auto& blocks = changes_.blocks;
    auto left = across_, right = 0u;
    for (const auto at : blocks) left = std::min(left, at % across_), right = std::max(right, at % across_ + 1);
    left *= block, right = std::min(right * block, size_.width);
    const auto top = blocks.front() / across_ * block;
    const auto bottom = std::min((blocks.back() / across_ + 1) * block, size_.height);
    const auto row = [&](ByteView picture, std::uint32_t y) {
        return picture.subspan(std::size_t(y) * size_.width + left, right - left);
    };
    known_.clear();
    for (auto y = top; y < bottom; ++y) known_.push_back(hash_of(row(last_, y)));
    std::ranges::sort(known_);
    std::uint32_t changed = 0, fresh = 0;
    for (auto y = top; y < bottom; y += 3) {  // enough of them
        if (!std::memcmp(row(last_, y).data(), row(picture, y).data(), right - left)) continue;
        ++changed;
        fresh += !std::ranges::binary_search(known_, hash_of(row(picture, y)));
    }
    return changed ? double(fresh) / changed : 1;
}

const Changes& Watcher::compare(ByteView picture, Rows rows) {
    unlike_ = unlike_.with((last_.empty() ? all_rows : rows).in_steps(block, size_.height));
    left_ = {};
    const std::size_t luma = size_.area(), chroma = luma / 4;
    std::ranges::fill(differs_, last_.empty());

    // Whether some blocks still look the same.
    const auto compare_row = [&](std::uint32_t y, std::size_t plane, std::uint32_t width, std::uint32_t samples) {
        const auto at = plane + std::size_t(y) * width;
        if (!std::memcmp(&last_[at], &picture[at], width)) return true;
        auto* out = &differs_[std::size_t(y / samples) * across_];
        bool same = false;
        for (std::uint32_t x = 0; x < width; x += samples, ++out) {
            if (!*out) *out = std::memcmp(&last_[at + x], &picture[at + x], std::min(samples, width - x)) != 0;
            same |= !*out;
        }
        return same;
    };
    pixels::run_bands(unlike_, [&](std::uint32_t first, std::uint32_t end) {
        for (auto row = (first + block - 1) / block; row * block < end; ++row) {
            bool same = !last_.empty();
            for (auto y = row * block; same && y < std::min((row + 1) * block, size_.height); ++y) {
                same = compare_row(y, 0, size_.width, block);
                if (y % 2) continue;
                for (const auto plane : {luma, luma + chroma})
                    same = same && compare_row(y / 2, plane, size_.width / 2, block / 2);
            }
            for (std::uint32_t x = 0; x < across_; ++x)
                if (const auto i = row * across_ + x; differs_[i])
                    now_[i] = detail_of(picture.data(), size_, x * block, row * block);
        }
    });

    changes_.blocks.clear();
    for (std::uint32_t i = 0; i < differs_.size(); ++i)
        if (differs_[i]) changes_.blocks.push_back(i);
    sum_up();
    if (!last_.empty() && changes_.blocks.size() * worth_a_look > differs_.size()) {
        const double share = share_of_new_rows(picture);
        changes_.fresh *= share;
        changes_.scrolled = share < 0.5;
    }
    return changes_;
}

void Watcher::sum_up() {
    changes_.detail = detail_;
    changes_.fresh = 0;
    changes_.scrolled = false;
    for (const auto i : changes_.blocks) {
        changes_.detail += double(now_[i]) - details_[i];
        changes_.fresh += now_[i];
    }
}

const Changes& Watcher::compare_upper(double fresh) {
    auto& blocks = changes_.blocks;
    double sum = 0;
    const auto end = std::ranges::find_if(blocks, [&, row = down_](std::uint32_t i) mutable {
        if (std::exchange(row, i / across_) != i / across_ && sum >= fresh) return true;
        sum += now_[i];
        return false;
    });
    if (end != blocks.end()) left_ = unlike_;
    blocks.erase(end, blocks.end());
    sum_up();
    return changes_;
}

void Watcher::keep(ByteView picture) {
    const auto& blocks = changes_.blocks;
    if (last_.empty()) {
        last_.resize(picture.size());
        const auto end = blocks.back() / across_ + 1;
        blur(last_, picture, 0, size_.width, size_.height, end * block, block);
        for (const auto plane : {size_.area(), size_.area() * 5 / 4})
            blur(last_, picture, plane, size_.width / 2, size_.height / 2, end * block / 2, block / 2);
    }
    auto row = down_;
    for (const auto i : blocks) {
        details_[i] = now_[i];
        if (std::exchange(row, i / across_) == i / across_) continue;
        const auto copy = [&](std::size_t plane, std::uint32_t width, std::uint32_t height, std::uint32_t side) {
            const auto from = plane + std::size_t(row) * side * width;
            std::copy_n(&picture[from], std::size_t(std::min(side, height - row * side)) * width, &last_[from]);
        };
        copy(0, size_.width, size_.height, block);
        copy(size_.area(), size_.width / 2, size_.height / 2, block / 2);
        copy(size_.area() * 5 / 4, size_.width / 2, size_.height / 2, block / 2);
    }
    detail_ = changes_.detail;
    unlike_ = left_;
}

std::uint32_t Watcher::rows_until(std::uint32_t first, double detail) const {
    double sum = 0;
    auto row = first;
    while (row < down_ && sum < detail) {
        const auto* blocks = &details_[std::size_t(row++) * across_];
        sum += std::accumulate(blocks, blocks + across_, 0.0);
    }
    return row;
}

}  // namespace qz::picture
