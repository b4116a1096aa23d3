#include "video/encoder_inner.h"

#include "diag/log.h"
#include "diag/perf.h"
#include "video/h264.h"

namespace qz::picture {

Result<> EncoderInner::reopen_in_software() {
    auto opened = Oh264Encoder::open(config_);
    if (!opened) return std::unexpected(opened.error());
    encoder_ = std::move(*opened);
    return {};
}

Result<> EncoderInner::fallback(std::string_view reason) {
    diag("кодер: переоткрытие software с IDR текущего кадра: {}", reason);
    if (auto opened = reopen_in_software(); !opened) return opened;
    key_wanted_ = Key::now;
    return {};
}

Result<> EncoderInner::set_rate(std::uint32_t bitrate, std::uint32_t frame_ms) {
    config_.frame_ms = frame_ms;
    const bool changed = std::exchange(config_.bitrate, bitrate) != bitrate;
    if (auto* software = std::get_if<Oh264Encoder>(&encoder_)) {
        software->set_rate(bitrate, frame_ms);
        return {};
    }
    if (!changed) return {};
    const auto set = std::get<HardwareEncoder>(encoder_).set_bitrate(bitrate);
    return set ? set : fallback(set.error().text);
}

Rows EncoderInner::convert(ByteView bgra, Rows changed) {
    const bool nv12 = !software();
    if (yuv_.empty() || yuv_is_nv12_ != nv12 || yuv_chroma_ != chroma_) changed = all_rows;
    if (changed.empty()) return changed;
    perf::Span span("tx.nv12");
    yuv_.resize(config_.size.yuv_bytes());
    (nv12 ? pixels::bgra_to_nv12 : pixels::bgra_to_i420)(bgra, config_.size, yuv_, chroma_, changed);
    yuv_is_nv12_ = nv12;
    yuv_chroma_ = chroma_;
    return changed;
}

Result<> EncoderInner::encode(ByteView bgra, Rows changed, Bytes& output) {
    const bool may_preview = !changed.empty() && chroma_ == pixels::Chroma::mean;
    changed = convert(bgra, changed);
    perf::Span span("tx.encode");
    if (auto* hardware = std::get_if<HardwareEncoder>(&encoder_)) {
        auto unit = hardware->encode(yuv_, next_time_, config_.frame_ms * 10'000ll, key_wanted_ != Key::no);
        if (unit) {
            output = std::move(*unit);
            return {};
        }
        if (auto replaced = fallback(unit.error().text); !replaced) return replaced;
        changed = convert(bgra, {});
    }
    auto done =
        std::get<Oh264Encoder>(encoder_).encode_into(yuv_, next_time_, key_wanted_, output, may_preview, changed);
    if (done && output.empty()) return fail("кодер не дал кадр");
    return done;
}

Result<> EncoderInner::encode_once_into(ByteView bgra, Rows changed, Bytes& output) {
    if (auto done = encode(bgra, changed, output); !done) return done;
    if (key_wanted_ == Key::now && !h264_keyframe(output)) {
        if (auto opened = reopen_in_software(); !opened) return opened;
        if (auto done = encode(bgra, {}, output); !done) return done;
        if (!h264_keyframe(output)) return fail("кодер не дал запрошенный IDR");
    }
    next_time_ += config_.frame_ms * 10'000ll;
    key_wanted_ = Key::no;
    return {};
}

}  // namespace qz::picture
