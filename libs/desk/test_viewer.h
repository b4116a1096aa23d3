// For tests: a host with one viewer, who takes what a desktop feed has and decodes it.
#pragma once
#include <gtest/gtest.h>

#include "desk/feed.h"
#include "proto/cursor.h"
#include "proto/video.h"
#include "support/decoder.h"
#include "support/display.h"
#include "support/run.h"

namespace qz::test {

class Viewer {
public:
    Loop loop;
    DesktopFeed feed{loop, [this] { take(); }};
    DesktopFeed* watched = &feed;
    bool busy = false;  // the network takes nothing now; call take() afterwards
    std::uint32_t frames = 0, keys = 0, shapes = 0;
    Size size;

    bool until(const auto& done) { return run_until(loop, done); }
    // Blue, green and red of the newest picture; 0 to 255 from left to right and top to bottom.
    bool shows(int x, int y, std::array<int, 3> colour) {
        if (!picture_) return false;
        const auto* pixel = &(*picture_)[(size.height * y / 256 * size.width + size.width * x / 256) * 4];
        for (int i = 0; i < 3; ++i)
            if (std::abs(pixel[i] - colour[i]) > 16) return false;
        return true;
    }

    void take() {
        if (busy) return;
        for (const auto& message : watched->take_cursor())
            if (auto piece = proto::unpack<proto::CursorPiece>(message); piece && piece->count && !piece->index)
                ++shapes;
        auto blob = watched->take_picture();
        if (!blob) return;
        std::optional<proto::VideoFrame> frame;
        for (auto chunk : proto::blob_chunks(*blob)) frame = assembly_.push(chunk).frame;
        ASSERT_TRUE(frame);
        ++frames;
        keys += frame->header.key;
        size = {frame->header.width, frame->header.height};
        auto decoded = decoder_.decode(frame->header.au, size, frame->header.key, frame->data, {.bgra = true});
        ASSERT_TRUE(decoded) << decoded.error().text;
        if (*decoded) picture_ = (*decoded)->bgra;
    }

private:
    proto::VideoAssembly assembly_;
    Decoder decoder_;
    SharedBytes picture_;
};

}  // namespace qz::test
