// Frames and moves of a peer, up to the picture. Access units are mostly real ones, so that the fuzzer works on what is
// around them: sizes, the trailer of full-chroma video, the order, moved areas.
#include <cstdlib>

#include "pieces.h"
#include "support/decoder.h"
#include "video/avc444_frame.h"
#include "video/live_encoder.h"
#include "video/moved_areas.h"

using namespace qz;
using namespace qz::picture;

// A key frame and two that follow it, each with both its streams.
static std::vector<Bytes> access_units(Size size) {
    LiveEncoder encoder;
    encoder.configure({.mode = 1, .chroma444 = true});
    std::vector<Bytes> units;
    for (int i = 0; i < 3; ++i) {
        Bytes frame;
        const Bytes picture(size.bgra_bytes(), std::uint8_t(60 * i));
        if (!encoder.encode_into(picture, size, false, all_rows, Instant(33ms * i), frame)) std::abort();
        const auto parts = frame_parts(frame);
        units.emplace_back(parts.main.begin(), parts.main.end());
        units.emplace_back(parts.auxiliary.begin(), parts.auxiliary.end());
    }
    return units;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const Size usual{64, 32};
    static const auto units = access_units(usual);
    test::Decoder decoder;
    std::optional<DecodedPicture> shown;
    std::uint32_t au = 0;
    fuzz::for_each_piece({data, size}, [&](std::uint8_t kind, ByteView payload) {
        proto::FrameHeader header{++au, 0, usual.width, usual.height, (kind & 1) != 0};
        if (kind & 2 && payload.size() >= 4) {
            header.width = load_le<std::uint16_t>(&payload[0]);
            header.height = load_le<std::uint16_t>(&payload[2]);
            payload = payload.subspan(4);
        }
        if (kind & 4) {
            const auto areas = read_moves({header, 0, 0, payload});
            if (!areas || !shown || areas->size != shown->size) return;
            Bytes bgra(shown->bgra->begin(), shown->bgra->end()), nv12(shown->nv12->begin(), shown->nv12->end());
            move_bgra(bgra, *areas);
            move_nv12(nv12, *areas);
            for (const auto& patch : moved_patches(bgra, *areas))
                if (patch.x + patch.width > int(header.width) || patch.y + patch.height > int(header.height))
                    std::abort();
            return;
        }
        // One or two real units, then what the fuzzer makes of the rest.
        Bytes frame = units[(kind >> 3) % units.size()];
        if (kind & 0x80) append(frame, units[((kind >> 3) + 1) % units.size()]);
        append(frame, payload);
        auto decoded = decoder.decode(header.au, {header.width, header.height}, header.key, frame, {true, true});
        if (decoded && *decoded && (*decoded)->nv12) shown = std::move(*decoded);
    });
    return 0;
}
