#include "pixels/downscale.h"

#include <algorithm>
#include <vector>

#include "pixels/bands.h"
#include "pixels/kernel.h"

namespace qz::pixels {
namespace {

// How the source pixels of one axis weigh in each output pixel. Both are cells on a common axis of from * to units;
// a weight is what two cells share, so those of one output pixel add up to `from`.
struct Taps {
    struct Run {
        std::uint32_t source, first, count;  // weights[first] belongs to pixel `source`, the next to the one after it
    };
    std::vector<Run> runs;
    std::vector<std::int32_t> weights;
    std::uint32_t total;

    Taps(std::uint64_t from, std::uint64_t to) : total(std::uint32_t(from)) {
        runs.reserve(to);
        weights.reserve(from + to);
        for (std::uint64_t j = 0; j < to; ++j) {
            const auto start = from * j / to, end = (from * (j + 1) - 1) / to;
            runs.push_back({std::uint32_t(start), std::uint32_t(weights.size()), std::uint32_t(end - start + 1)});
            for (auto k = start; k <= end; ++k)
                weights.push_back(std::int32_t(std::min(to * (k + 1), from * (j + 1)) - std::max(from * j, to * k)));
        }
    }
};

constexpr std::uint32_t exact_in_float = 1 << 14;  // for totals below this

template <class Number, int pixels>
using Channels [[gnu::vector_size(pixels * 4 * sizeof(Number))]] = Number;

// Makes output pixels that share their taps, `pixels` at a time. In the source, those of neighbours lie `beside` bytes
// from each other, those of one output pixel `along`.
template <class Number>
struct Weigher {
    const std::int32_t* weights;
    // Means are rounded half up, and exact: a quotient is at least half a unit of 1 / total away from a whole number,
    // which is more than a Number is off.
    Number half, scale;

    explicit Weigher(const Taps& taps)
        : weights(taps.weights.data()),
          half(Number(taps.total / 2) + Number(0.5)),
          scale(Number(1) / Number(taps.total)) {}

    template <int pixels>
    [[gnu::always_inline]] void make(Taps::Run run, const std::uint8_t* in, std::size_t along, std::size_t beside,
                                     std::uint8_t* out, std::size_t out_beside) const {
        using Bytes = Channels<std::uint8_t, pixels>;
        using Sums = Channels<std::int32_t, pixels>;
        std::uint32_t whole[pixels];
        Sums sums{};
        for (std::uint32_t k = 0; k < run.count; ++k) {
            for (int i = 0; i < pixels; ++i) whole[i] = load_pixel(in + k * along + i * beside);
            Bytes bytes;
            __builtin_memcpy(&bytes, whole, sizeof bytes);
            sums += weights[run.first + k] * __builtin_convertvector(bytes, Sums);
        }
        const auto means = (__builtin_convertvector(sums, Channels<Number, pixels>) + half) * scale;
        const auto bytes = __builtin_convertvector(__builtin_convertvector(means, Sums), Bytes);
        __builtin_memcpy(whole, &bytes, sizeof bytes);
        for (int i = 0; i < pixels; ++i) {
            whole[i] |= 0xff000000u;
            __builtin_memcpy(out + i * out_beside, &whole[i], 4);
        }
    }
};

template <class Number>
void scale_columns(const std::uint8_t* source, std::uint8_t* output, std::uint32_t rows, std::size_t from,
                   std::size_t to, const Taps& taps) {
    run_bands(rows, [&](std::size_t first, std::size_t end) {
        run_kernel([=, runs = taps.runs.data(), weigher = Weigher<Number>(taps)] {
            const auto line = [&]<int rows>(std::size_t row) {
                for (std::size_t j = 0; j < to; ++j)
                    weigher.template make<rows>(runs[j], source + (row * from + runs[j].source) * 4, 4, from * 4,
                                                output + (row * to + j) * 4, to * 4);
            };
            auto row = first;
            for (; row + 4 <= end; row += 4) line.template operator()<4>(row);
            for (; row < end; ++row) line.template operator()<1>(row);
        });
    });
}

template <class Number>
void scale_rows(const std::uint8_t* source, std::uint8_t* output, std::size_t width, std::uint32_t to,
                const Taps& taps) {
    run_bands(to, [&](std::size_t first, std::size_t end) {
        run_kernel([=, runs = taps.runs.data(), weigher = Weigher<Number>(taps)] {
            for (auto row = first; row < end; ++row) {
                const auto* in = source + runs[row].source * width * 4;
                auto* out = output + row * width * 4;
                std::size_t x = 0;
                for (; x + 4 <= width; x += 4)
                    weigher.template make<4>(runs[row], in + 4 * x, width * 4, 4, out + 4 * x, 4);
                for (; x < width; ++x) weigher.template make<1>(runs[row], in + 4 * x, width * 4, 4, out + 4 * x, 4);
            }
        });
    });
}

}  // namespace

Size fitted(Size source, Size largest) {
    Size target = source;
    if (largest.width < source.width || largest.height < source.height) {
        const auto factor = std::min(double(largest.width) / source.width, double(largest.height) / source.height);
        target = {std::uint32_t(source.width * factor), std::uint32_t(source.height * factor)};
    }
    return {std::max(target.width, 2u) & ~1u, std::max(target.height, 2u) & ~1u};
}

bool bgra_downscale_into(ByteView source, Size from, Size to, std::span<std::uint8_t> output) {
    if (to.width > from.width || to.height > from.height || from.width < 2 || from.height < 2 || to.area() == 0 ||
        source.size() != from.bgra_bytes() || output.size() != to.bgra_bytes())
        return false;
    if (from == to) {
        std::ranges::copy(source, output.begin());
        return true;
    }
    const auto* columns_from = source.data();
    static thread_local Bytes between;  // kept from call to call
    if (from.width != to.width) {
        auto* target = output.data();
        if (from.height != to.height) {
            between.resize(std::max(between.size(), Size{to.width, from.height}.bgra_bytes()));
            target = between.data();
        }
        const auto scale = from.width < exact_in_float ? scale_columns<float> : scale_columns<double>;
        scale(source.data(), target, from.height, from.width, to.width, Taps(from.width, to.width));
        columns_from = target;
    }
    if (from.height != to.height) {
        const auto scale = from.height < exact_in_float ? scale_rows<float> : scale_rows<double>;
        scale(columns_from, output.data(), to.width, to.height, Taps(from.height, to.height));
    }
    return true;
}

}  // namespace qz::pixels
