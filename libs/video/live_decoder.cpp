#include "video/live_decoder.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>

#include "pixels/bands.h"
#include "pixels/convert.h"

namespace qz::picture {
namespace {

// One frame in, one picture out: the library would keep it back to see whether a later one comes before it.
Result<SBufferInfo> decode_one(ISVCDecoder& decoder, ByteView access_unit, unsigned char* (&planes)[3]) {
    SBufferInfo info{};
    auto state = decoder.DecodeFrameNoDelay(access_unit.data(), int(access_unit.size()), planes, &info);
    if (state == dsErrorFree && info.iBufferStatus == 0) state = decoder.FlushFrame(planes, &info);
    if (state != dsErrorFree) return fail(fmt::format("OpenH264 decode: {}", int(state)));
    return info;
}

}  // namespace

void LiveDecoder::close() {
    decoder_.reset();
    spare_.reset();
    last_.reset();
}

Result<> LiveDecoder::open(Size size) {
    if (spare_ && spare_size_ == size) {
        std::swap(decoder_, spare_);
        spare_size_ = std::exchange(size_, size);
        last_.reset();
        return {};
    }
    ISVCDecoder* decoder = nullptr;
    if (const auto code = WelsCreateDecoder(&decoder)) return fail(fmt::format("OpenH264 create: {}", code));
    std::unique_ptr<ISVCDecoder, Destroy> opened(decoder);
    int quiet = WELS_LOG_QUIET;
    decoder->SetOption(DECODER_OPTION_TRACE_LEVEL, &quiet);
    SDecodingParam parameters{};
    parameters.eEcActiveIdc = ERROR_CON_DISABLE;  // a broken frame is a failure, not a guess
    parameters.sVideoProperty.eVideoBsType = VIDEO_BITSTREAM_AVC;
    if (const auto code = decoder->Initialize(&parameters)) return fail(fmt::format("старт декодера: {}", code));
    spare_ = std::exchange(decoder_, std::move(opened));
    spare_size_ = std::exchange(size_, size);
    last_.reset();
    return {};
}

Result<bool> LiveDecoder::decode(std::uint32_t frame, Size size, bool key, ByteView access_unit, bool wanted) {
    const auto refuse = [this](std::string text) {
        close();
        return fail(std::move(text));
    };
    if (!codable(size)) return refuse(fmt::format("недопустимый размер кадра {}×{}", size.width, size.height));
    const bool follows = decoder_ && size == size_ && last_ && frame == *last_ + 1;
    if (access_unit.empty() || !(key || follows)) return refuse("нужен полный кадр");
    if (!decoder_ || size != size_)
        if (auto opened = open(size); !opened) return std::unexpected(opened.error());
    if (key) fields_ = slice_fields(access_unit);
    const bool preview = !key && fields_ && is_preview(access_unit);
    if (preview && (complete_ || !wanted)) {
        last_ = frame;
        if (wanted && !show_preview(access_unit)) return refuse("декодер не дал кадр");
        return wanted;
    }

    complete_ = false;
    unsigned char* planes[3] = {};
    const auto decoded = decode_one(*decoder_, access_unit, planes);
    if (!decoded) return refuse(decoded.error().text);
    last_ = frame;
    if (decoded->iBufferStatus == 0) return false;
    const auto& layout = decoded->UsrData.sSystemBuffer;
    if (layout.iWidth < int(size.width) || layout.iHeight < int(size.height)) return refuse("декодер не дал кадр");
    if (!wanted) return false;
    complete_ = !preview;
    covered_.clear();

    std::atomic<bool> changed = nv12_.size() != size.yuv_bytes() || changed_.size() != size.height / 2;
    if (changed) {
        nv12_.assign(size.yuv_bytes(), 0);
        changed_.assign(size.height / 2, number_ + 1);
    }
    {
        const std::size_t luma_stride = layout.iStride[0], chroma_stride = layout.iStride[1];
        pixels::i420_to_nv12({planes[0], planes[1], planes[2], luma_stride, chroma_stride}, size, nv12_,
                             [&](std::uint32_t row) {
                                 changed_[row / 2] = number_ + 1;
                                 changed = true;
                             });
    }
    number_ += changed;
    return true;
}

bool LiveDecoder::show_preview(ByteView access_unit) {
    const bool before = !covered_.empty();
    for (auto& block : covered_) exchange(block);
    covered_.clear();
    const bool whole = read_preview(access_unit, size_, *fields_, [&](std::uint32_t number, ByteView samples) {
        auto& block = covered_.emplace_back(number);
        std::ranges::copy(samples, block.samples.begin());
        exchange(block);
    });
    number_ += before || !covered_.empty();
    return whole;
}

void LiveDecoder::exchange(Block& block) {
    const auto across = (size_.width + 15) / 16, left = block.number % across * 16, top = block.number / across * 16;
    const auto width = std::min(16u, size_.width - left), height = std::min(16u, size_.height - top);
    auto* luma = block.samples.data();
    for (std::uint32_t y = 0; y < height; ++y, luma += 16)
        std::swap_ranges(luma, luma + width, &nv12_[std::size_t(top + y) * size_.width + left]);
    auto *u = &block.samples[256], *v = &block.samples[320];
    for (std::uint32_t y = 0; y < height / 2; ++y, u += 8, v += 8) {
        auto* pairs = &nv12_[size_.area() + std::size_t(top / 2 + y) * size_.width + left];
        for (std::uint32_t x = 0; x < width / 2; ++x) {
            std::swap(u[x], pairs[2 * x]);
            std::swap(v[x], pairs[2 * x + 1]);
        }
        changed_[top / 2 + y] = number_ + 1;
    }
}

Painted LiveDecoder::paint(Wanted forms, Canvas& canvas) {
    const auto size = size_;
    if (forms.nv12)
        paint(canvas.nv12, [&](std::uint32_t row) {
            const auto copy = [&](std::size_t at, std::size_t bytes) {
                std::copy_n(&nv12_[at], bytes, &canvas.nv12.bytes[at]);
            };
            copy(std::size_t(row) * size.width, 2 * size.width);
            copy(size.area() + std::size_t(row) / 2 * size.width, size.width);
        });
    if (forms.bgra)
        paint(canvas.bgra,
              [&](std::uint32_t row) { pixels::nv12_rows_to_bgra(nv12_, size, row, row + 2, canvas.bgra.bytes); });
    Painted painted{forms, {}};
    for (std::uint32_t i = 0; i < changed_.size(); ++i)
        if (changed_[i] > painted_) painted.changed = painted.changed.with({2 * i, 2 * i + 2});
    painted_ = number_;
    return painted;
}

void LiveDecoder::paint(Canvas::Form& form, const std::function<void(std::uint32_t row)>& fill) {
    const auto fill_rows = [&](std::uint32_t first, std::uint32_t end) {
        for (auto row = first; row < end; row += 2)
            if (changed_[row / 2] > form.shows) fill(row);
    };
    constexpr int few = 64;  // are done before other threads woke up
    const auto rows = std::uint32_t(2 * changed_.size());
    if (std::ranges::count_if(changed_, [&](auto changed) { return changed > form.shows; }) < few)
        fill_rows(0, rows);
    else
        pixels::run_bands(rows, fill_rows);
    form.shows = number_;
}

}  // namespace qz::picture
