#include "video/aux_encoder.h"

#include <algorithm>

#include "pixels/avc444.h"
#include "video/avc444_frame.h"
#include "video/h264.h"
#include "video/picture.h"

namespace qz::picture {

bool AuxEncoder::append(ByteView bgra, const EncoderConfig& config, Instant captured, Bytes& frame) {
    auto own = config;
    own.bitrate = std::max(config.bitrate / 2, 300'000u);
    const bool key = std::exchange(need_key_, true);  // until this picture is through
    if (!config.size.even() || bgra.size() != config.size.bgra_bytes()) return false;
    if (!encoder_ || encoder_->config().size != config.size) {
        auto opened = Oh264Encoder::open(own);
        encoder_.reset();
        if (!opened) return false;
        encoder_ = std::move(*opened);
    }
    encoder_->set_rate(own.bitrate, own.frame_ms);
    picture_.resize(config.size.yuv_bytes());
    pixels::bgra_to_aux(bgra, config.size, picture_);
    if (!start_) start_ = captured;
    const auto time = elapsed(*start_, captured) / 1ms * 10'000;
    if (!encoder_->encode_into(picture_, time, key ? Key::now : Key::no, unit_) || unit_.empty()) return false;
    if (frame.size() + unit_.size() + trailer_size > largest_unit) return false;
    append_auxiliary(frame, unit_, h264_keyframe(unit_));
    need_key_ = false;
    return true;
}

}  // namespace qz::picture
