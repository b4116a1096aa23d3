// Looking into H.264 access units without decoding them.
#pragma once
#include "base/bytes.h"
#include "base/result.h"

namespace qz::picture {

// Whether it holds an IDR slice. Units may follow start codes (Annex B) or 4-byte lengths.
bool h264_keyframe(ByteView access_unit);

struct AccessUnit {
    bool idr = false, sps = false, pps = false;
};

// Checks what a hardware encoder made: Annex B, with a slice, and parameters of the High profile.
Result<AccessUnit> inspect_annex_b(ByteView access_unit);

}  // namespace qz::picture
