// Pictures as the video code hands them on.
#pragma once
#include <deque>
#include <memory>
#include <mutex>

#include "base/bytes.h"
#include "pixels/size.h"

namespace qz::picture {

// What encoders and decoders here take: even, at least 2 x 2 and at most 4096 x 2160.
bool codable(Size size);

// Never changed once it is handed out, and shared by everyone who shows it.
using SharedBytes = std::shared_ptr<const Bytes>;

struct Wanted {
    bool bgra = false, nv12 = false;

    bool any() const { return bgra || nv12; }
};

struct DecodedPicture {
    Size size;
    SharedBytes nv12, bgra;  // null when not wanted
};

// Buffers that are taken again once nobody shares them: fresh memory for each picture costs as much as filling it.
// Any thread may let go of a buffer, also after the pool has gone.
class PictureBuffers {
public:
    std::shared_ptr<Bytes> take(std::size_t size);  // with whatever it held before

private:
    struct Store {
        std::mutex mutex;
        std::deque<std::unique_ptr<Bytes>> spare;  // the oldest first
    };
    std::shared_ptr<Store> store_ = std::make_shared<Store>();
};

}  // namespace qz::picture
