// A viewer's decoder in the process of a test, which knows where its pictures come from.
#pragma once
#include <algorithm>

#include "video/stream_decoder.h"

namespace qz::test {

// Decodes into canvases of its own and hands out pictures whose bytes lie in them. Each picture
// holds on to its canvas, so decode() paints only on one that no earlier picture still uses.
// Canvases of the current size are kept for later frames.
class Decoder {
public:
    // Nothing when no picture is wanted or none came.
    Result<std::optional<picture::DecodedPicture>> decode(std::uint32_t frame, Size size, bool key, ByteView unit,
                                                          picture::Wanted wanted) {
        // A size that can't be coded gets an empty canvas outside the list: free_canvas() would
        // drop those of every other size for it.
        const auto canvas = picture::codable(size) ? free_canvas(size) : std::make_shared<Memory>(Size());
        auto painted = decoder_.decode({frame, 0, size.width, size.height, key}, unit, wanted, canvas->canvas);
        if (!painted) return fail(painted.error());
        if (!painted->forms.any()) return std::nullopt;
        const auto shared = [&](bool there, ByteView bytes) {
            return there ? SharedBytes(canvas, bytes) : SharedBytes();
        };
        return picture::DecodedPicture{size, shared(painted->forms.nv12, canvas->canvas.nv12.bytes),
                                       shared(painted->forms.bgra, canvas->canvas.bgra.bytes), painted->changed};
    }

private:
    struct Memory {
        explicit Memory(Size size) : size(size), bytes(picture::Canvas::bytes(size)), canvas(bytes, size) {}
        const Size size;
        Bytes bytes;
        picture::Canvas canvas;
    };
    std::shared_ptr<Memory> free_canvas(Size size) {
        std::erase_if(canvases_, [&](const auto& canvas) { return canvas->size != size; });
        // A count of 1 is the list's own. While two pictures live, a third frame finds both
        // canvases at 2 or more and gets a new one.
        for (const auto& canvas : canvases_)
            if (canvas.use_count() == 1) return canvas;
        return canvases_.emplace_back(std::make_shared<Memory>(size));
    }

    picture::StreamDecoder decoder_;
    std::vector<std::shared_ptr<Memory>> canvases_;
};

}  // namespace qz::test
