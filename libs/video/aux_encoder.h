// The encoder of the second stream of full-chroma video. Used by the thread that encodes the feed.
#pragma once
#include <optional>

#include "base/clock.h"
#include "video/openh264_encoder.h"

namespace qz::picture {

class AuxEncoder {
public:
    // `config` is that of the main stream, `frame` what it made of the same picture. False when nothing was added: the
    // frame is then a plain one, and the stream goes on with a key frame.
    bool append(ByteView bgra, const EncoderConfig& config, Instant captured, Bytes& frame);

    // A frame went out without this stream.
    void restart() { need_key_ = true; }

private:
    Bytes picture_, unit_;
    std::optional<Oh264Encoder> encoder_;
    std::optional<Instant> start_;
    bool need_key_ = true;
};

}  // namespace qz::picture
