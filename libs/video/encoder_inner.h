// The running encoder of a LiveEncoder. It converts each picture into what the encoder takes, sees to it that a wanted
// key frame really comes, and puts software in the place of hardware that fails, within the same picture.
#pragma once
#include <variant>

#include "pixels/convert.h"
#include "video/hardware_encoder.h"
#include "video/openh264_encoder.h"

namespace qz::picture {

class EncoderInner {
public:
    using Encoder = std::variant<Oh264Encoder, HardwareEncoder>;

    EncoderInner(const EncoderConfig& config, Encoder encoder, std::int64_t time)
        : config_(config), encoder_(std::move(encoder)), next_time_(time) {}

    // Replaces `output`. Outside of `changed` the picture is that of the last call.
    Result<> encode_once_into(ByteView bgra, Rows changed, Bytes& output);

    void want_key(Key key) { key_wanted_ = std::max(key_wanted_, key); }
    void set_chroma(pixels::Chroma chroma) { chroma_ = chroma; }
    Result<> set_rate(std::uint32_t bitrate, std::uint32_t frame_ms);
    // The next picture's time stamp, in 100 ns; it never goes back.
    void reach(std::int64_t time) { next_time_ = std::max(next_time_, time); }
    std::int64_t next_time() const { return next_time_; }

    const EncoderConfig& config() const { return config_; }
    const Oh264Encoder* software() const { return std::get_if<Oh264Encoder>(&encoder_); }

private:
    Rows convert(ByteView bgra, Rows changed);  // what is new in yuv_
    Result<> encode(ByteView bgra, Rows changed, Bytes& output);
    Result<> reopen_in_software();
    Result<> fallback(std::string_view reason);

    EncoderConfig config_;  // with the rates wanted now
    Encoder encoder_;
    std::int64_t next_time_;
    Key key_wanted_ = Key::now;
    pixels::Chroma chroma_ = pixels::Chroma::mean;

    Bytes yuv_;  // the last picture, in the layout and with the chroma that follow
    bool yuv_is_nv12_ = false;
    pixels::Chroma yuv_chroma_ = pixels::Chroma::mean;
};

}  // namespace qz::picture
