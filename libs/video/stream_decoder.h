// Received video frames to pictures: one or, with full chroma, two H.264 streams. One thread uses it.
#pragma once
#include "proto/video.h"
#include "video/live_decoder.h"

namespace qz::picture {

class StreamDecoder {
public:
    // Paints no form when none is wanted or no picture came. A full-chroma picture comes as BGRA, whatever is wanted.
    // After a failure only a key frame will do.
    Result<Painted> decode(const proto::FrameHeader& header, ByteView frame, Wanted wanted, Canvas& canvas);
    void close();

private:
    LiveDecoder main_, auxiliary_;
    bool auxiliary_started_ = false;  // since its last key frame nothing was missing
    bool composed_ = false;           // the last picture was made of both
};

}  // namespace qz::picture
