// The decoder of one received stream. It takes frames in unbroken order only: after a gap or a failure nothing but a
// key frame will do. One thread uses it.
#pragma once
#include <wels/codec_api.h>

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/result.h"
#include "video/h264.h"
#include "video/picture.h"
#include "video/preview.h"

namespace qz::picture {

class LiveDecoder {
public:
    // Decodes one access unit. True when its picture can be had now: not when none is wanted or none came.
    // What the frame says about its size is checked before anything is reserved for it.
    Result<bool> decode(std::uint32_t frame, Size size, bool key, ByteView access_unit, bool wanted);
    void close();

    ByteView nv12() const { return nv12_; }  // the picture, until the next one
    // Only what changed since it was painted there the last time is written.
    Painted paint(Wanted forms, Canvas& canvas);

private:
    struct Destroy {
        void operator()(ISVCDecoder* decoder) const { WelsDestroyDecoder(decoder); }
    };

    Result<> open(Size size);
    bool show_preview(ByteView access_unit);  // false when it is broken
    struct Block {
        std::uint32_t number;
        std::array<std::uint8_t, preview_samples> samples;
    };
    void exchange(Block& block);  // with what the picture shows there
    void paint(Canvas::Form& form, const std::function<void(std::uint32_t row)>& fill);  // two rows at a time

    std::unique_ptr<ISVCDecoder, Destroy> decoder_;
    Size size_;                                    // that decoder_ was opened for
    std::unique_ptr<ISVCDecoder, Destroy> spare_;  // the one before: a new one would take its memory anew
    Size spare_size_;
    std::optional<std::uint32_t> last_;  // frame
    Bytes nv12_;                         // the last picture
    std::vector<Block> covered_;         // what a preview hides of the one that the decoder gave last
    bool complete_ = false;              // with these, nv12_ is that one
    std::optional<SliceFields> fields_;
    std::uint64_t number_ = 0;            // of it
    std::vector<std::uint64_t> changed_;  // for each two of its rows, the picture that changed them last
    std::uint64_t painted_ = 0;           // the last that was
};

}  // namespace qz::picture
