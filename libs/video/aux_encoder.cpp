#include "video/aux_encoder.h"

#include <algorithm>

#include "pixels/avc444.h"
#include "video/avc444_frame.h"
#include "video/h264.h"
#include "video/picture.h"

namespace qz::picture {

void AuxEncoder::start(ByteView bgra, const EncoderConfig& main, Instant captured, bool key) {
    auto config = main;
    config.bitrate = std::max(main.bitrate / 2, 300'000u);
    key = std::exchange(need_key_, true) || key;  // until this picture is through
    running_ = std::async(std::launch::async, &AuxEncoder::encode, this, bgra, config, captured, key);
}

bool AuxEncoder::encode(ByteView bgra, EncoderConfig config, Instant captured, bool key) {
    if (!encoder_ || encoder_->config().size != config.size) {
        auto opened = Oh264Encoder::open(config);
        encoder_.reset();
        if (!opened) return false;
        encoder_ = std::move(*opened);
    }
    encoder_->set_rate(config.bitrate, config.frame_ms);
    picture_.resize(config.size.yuv_bytes());
    pixels::bgra_to_aux(bgra, config.size, picture_);
    if (!start_) start_ = captured;
    const auto time = elapsed(*start_, captured) / 1ms * 10'000;
    return encoder_->encode_into(picture_, time, key ? Key::now : Key::no, unit_) && !unit_.empty();
}

bool AuxEncoder::append(Bytes& frame) {
    if (!running_.get() || frame.size() + unit_.size() + trailer_size > largest_unit) return false;
    append_auxiliary(frame, unit_, h264_keyframe(unit_));
    need_key_ = false;
    return true;
}

}  // namespace qz::picture
