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

Result<std::optional<DecodedPicture>> StreamDecoder::decode(const proto::FrameHeader& header, ByteView frame,
                                                            Wanted wanted) {
    const Size size{header.width, header.height};
    const auto parts = frame_parts(frame);
    if (parts.auxiliary.empty()) {
        auxiliary_started_ = false;
        auto plain = main_.decode(header.au, size, header.key, frame, wanted);
        if (plain && *plain && std::exchange(composed_, false)) (*plain)->changed = all_rows;
        return plain;
    }

    composed_ = true;
    const Wanted planes{.nv12 = wanted.any()};
    std::future<Result<std::optional<DecodedPicture>>> beside;
    if (parts.auxiliary_key || auxiliary_started_)
        beside = std::async(std::launch::async, &LiveDecoder::decode, &auxiliary_, header.au, size, parts.auxiliary_key,
                            parts.auxiliary, planes);
    auto main = main_.decode(header.au, size, header.key, parts.main, planes);
    std::optional<DecodedPicture> auxiliary;
    if (beside.valid()) {
        auto decoded = beside.get();
        auxiliary_started_ = decoded.has_value();
        if (decoded) auxiliary = std::move(*decoded);
    }
    if (!main || !*main) return main;

    const auto nv12 = (*main)->nv12;
    if (auxiliary) {
        auto bgra = buffers_.take();
        bgra->resize(size.bgra_bytes());
        if (pixels::compose_avc444(*nv12, *auxiliary->nv12, size, *bgra))
            return DecodedPicture{size, nullptr, std::move(bgra)};
    }
    return DecodedPicture{size, wanted.nv12 ? nv12 : nullptr,
                          wanted.bgra ? shared_bgra(*nv12, size, buffers_) : nullptr};
}

}  // namespace qz::picture
