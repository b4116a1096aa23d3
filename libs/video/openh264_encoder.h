// The software encoder: one I420 picture in, one access unit out. One thread at a time.
#pragma once
#include <wels/codec_api.h>

#include <cstdint>
#include <memory>

#include "base/bytes.h"
#include "base/result.h"
#include "pixels/size.h"
#include "proto/video.h"

namespace qz::picture {

struct EncoderConfig {
    Size size;
    std::uint32_t bitrate = 0, frame_ms = 33;
};

// What one video frame can carry.
inline constexpr std::size_t largest_unit = proto::max_chunks * proto::chunk_data_size;

// Who keeps to the bit rate.
enum class RateControl {
    frame_sizes,   // this class: after each frame, by its size
    library,       // the library
    library_fast,  // the same with less work for each picture
};

class Oh264Encoder {
public:
    static Result<Oh264Encoder> open(const EncoderConfig& config, RateControl control = RateControl::frame_sizes);

    // Replaces `output`. `time` counts in 100 ns. The first frame is a key frame in any case, and so is one that had to
    // be made coarser to take no more than `most` bytes; from then on this class keeps to the bit rate. Larger than
    // that is only what can't be made any coarser.
    Result<> encode_into(ByteView i420, std::int64_t time, bool key, Bytes& output, std::size_t most = largest_unit);

    // From the next frame on, which need be no key frame.
    void set_rate(std::uint32_t bitrate, std::uint32_t frame_ms);
    const EncoderConfig& config() const { return config_; }
    RateControl control() const { return control_; }
    int quantiser() const { return applied_; }
    bool coarse() const;  // the same picture once more would be sharper

private:
    struct Destroy {
        void operator()(ISVCEncoder* encoder) const { WelsDestroySVCEncoder(encoder); }
    };

    Oh264Encoder() = default;
    bool controls() const { return parameters_.iRCMode == RC_OFF_MODE; }  // the rate: this class, not the library
    Result<> encode_once(ByteView i420, std::int64_t time, bool key, Bytes& output);

    std::unique_ptr<ISVCEncoder, Destroy> encoder_;
    SEncParamExt parameters_;  // but for the quantiser, the rates and their control, changes restart the stream
    bool rate_changed_ = false;
    EncoderConfig config_;
    RateControl control_ = RateControl::frame_sizes;
    int wanted_ = 0, applied_ = 0;  // quantiser
    bool started_ = false;
};

// The rules of RateControl::frame_sizes.
int start_quantiser(std::uint32_t bitrate);
int next_quantiser(int quantiser, std::size_t frame_bytes, const EncoderConfig& config);
int least_quantiser();  // QZ_OH264_QP_FLOOR, read once

}  // namespace qz::picture
