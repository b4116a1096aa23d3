// The encoder of the second stream of full-chroma video, on a thread of its own beside the first.
#pragma once
#include <future>
#include <optional>

#include "base/clock.h"
#include "video/openh264_encoder.h"

namespace qz::picture {

class AuxEncoder {
public:
    // Begins with a picture, which must stay until `append`. `main` is the configuration of the first stream.
    void start(ByteView bgra, const EncoderConfig& main, Instant captured, bool key);
    // Adds it to what the first stream made of the same picture. False when nothing was added: the frame is then a
    // plain one, and this stream goes on with a key frame.
    bool append(Bytes& frame);
    std::optional<double> refine_in() const { return encoder_ ? encoder_->refine_in() : std::nullopt; }

private:
    bool encode(ByteView bgra, EncoderConfig config, Instant captured, bool key);

    Bytes picture_, unit_;
    std::optional<Oh264Encoder> encoder_;
    std::optional<Instant> start_;
    bool need_key_ = true;  // since the last frame that had this stream, another went out
    std::future<bool> running_;
};

}  // namespace qz::picture
