// The software encoder: one I420 picture in, one access unit out. One thread at a time.
#pragma once
#include <wels/codec_api.h>

#include <cstdint>
#include <memory>
#include <optional>

#include "base/bytes.h"
#include "base/result.h"
#include "pixels/size.h"
#include "video/changes.h"
#include "video/h264.h"
#include "video/quantiser.h"

namespace qz::picture {

struct EncoderConfig {
    Size size;
    std::uint32_t bitrate = 0, frame_ms = 33;
};

enum class Key {
    no,
    when_new,  // if hardly anything of the last picture is left, so that it costs nothing
    now,
};

class Oh264Encoder {
public:
    static Result<Oh264Encoder> open(const EncoderConfig& config);

    // Replaces `output`. `time` counts in 100 ns. The first frame is a key frame in any case, and so is one that turned
    // out too large and had to be made coarser. With `may_preview` small changes may come as previews (preview.h): the
    // encoder gets to know them when the same picture is given again without it. Outside of `rows` the picture is that
    // of the last call.
    Result<> encode_into(ByteView i420, std::int64_t time, Key wanted, Bytes& output, bool may_preview = false,
                         Rows rows = all_rows);

    // The last frame does not show all: the same picture, or a newer one, has to follow at once.
    bool unfinished() const { return crowded_ || sent_; }

    // From the next frame on, which need be no key frame.
    void set_rate(std::uint32_t bitrate, std::uint32_t frame_ms);
    const EncoderConfig& config() const { return config_; }
    int quantiser() const { return parameters_.sSpatialLayers[0].iDLayerQp; }
    bool in_motion() const { return quantiser_.in_motion(); }
    // Whether the same picture once more would be sharper, and in how many ms there is room for it.
    std::optional<double> refine_in() const { return quantiser_.refine_in(); }

private:
    struct Destroy {
        void operator()(ISVCEncoder* encoder) const { WelsDestroySVCEncoder(encoder); }
    };

    explicit Oh264Encoder(const EncoderConfig& config) : config_(config), watcher_(config.size) {}
    Result<> start();
    bool wants_speed() const;
    bool preview(ByteView i420, const Changes& changes, Bytes& output);
    Result<> encode_once(ByteView i420, int quantiser, std::int64_t time, bool key, Bytes& output);

    EncoderConfig config_;
    std::unique_ptr<ISVCEncoder, Destroy> encoder_;
    SEncParamExt parameters_;  // but for the quantiser, changes restart the stream
    Quantiser quantiser_;
    Watcher watcher_;
    std::optional<SliceFields> fields_;
    std::uint32_t since_key_ = 0;  // pictures
    bool fast_ = false;            // many threads and no CABAC
    std::uint32_t order_ = 0;      // of display, of the last frame
    std::size_t previewed_ = 0;    // blocks in previews since the last picture
    bool crowded_ = false;         // the next preview might not be worth it
    std::uint32_t sent_ = 0;       // rows of blocks, from the top, when the rest of them is still to come
    std::uint32_t refined_ = 0;    // rows of blocks, from the top, while the picture gets finer in parts
};

}  // namespace qz::picture
