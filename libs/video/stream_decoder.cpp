#include "video/stream_decoder.h"

#include <future>

#include "pixels/avc444.h"
#include "video/avc444_frame.h"

namespace qz::picture {

void StreamDecoder::close() {
    main_.close();
    auxiliary_.close();
    auxiliary_started_ = false;
}

Result<Painted> StreamDecoder::decode(const proto::FrameHeader& header, ByteView frame, Wanted wanted, Canvas& canvas) {
    const Size size{header.width, header.height};
    const auto parts = frame_parts(frame);
    std::future<Result<bool>> beside;
    if (parts.auxiliary.empty())
        auxiliary_started_ = false;
    else if (parts.auxiliary_key || auxiliary_started_)
        beside = std::async(std::launch::async, &LiveDecoder::decode, &auxiliary_, header.au, size, parts.auxiliary_key,
                            parts.auxiliary, wanted.any());
    const auto main = main_.decode(header.au, size, header.key, parts.main, wanted.any());
    bool both = false;
    if (beside.valid()) {
        const auto auxiliary = beside.get();
        auxiliary_started_ = auxiliary.has_value();
        both = auxiliary && *auxiliary;
    }
    if (!main) return std::unexpected(main.error());
    if (!*main) return Painted{};

    if (both && pixels::compose_avc444(main_.nv12(), auxiliary_.nv12(), size, canvas.bgra.bytes)) {
        canvas.bgra.shows = 0;
        composed_ = true;
        return Painted{{.bgra = true}};
    }
    auto painted = main_.paint(wanted, canvas);
    if (std::exchange(composed_, false)) painted.changed = all_rows;
    return painted;
}

}  // namespace qz::picture
