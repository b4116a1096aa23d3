// Looking into H.264 access units without decoding them.
#pragma once
#include <optional>

#include "base/bytes.h"
#include "base/result.h"
#include "pixels/size.h"

namespace qz::picture {

// Whether it holds an IDR slice. Units may follow start codes (Annex B) or 4-byte lengths.
bool h264_keyframe(ByteView access_unit);

struct AccessUnit {
    bool idr = false, sps = false, pps = false;
};

// Checks what a hardware encoder made: Annex B, with a slice, and parameters of the High profile.
Result<AccessUnit> inspect_annex_b(ByteView access_unit);

// How the slices of a stream are written, by the parameters that its key frames begin with.
struct SliceFields {
    int frame_number_bits;
    int order_bits;  // 0: there is no such field
};
// Nothing when there are none, or when slices have more than the usual fields.
std::optional<SliceFields> slice_fields(ByteView access_unit);

// Gives a picture that is no key frame another place in the order of display.
void set_order(Bytes& access_unit, const SliceFields& fields, std::uint32_t order);

// A key frame that is all grey.
Bytes grey_picture(Size size);

}  // namespace qz::picture
