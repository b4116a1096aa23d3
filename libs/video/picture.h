// Pictures as the video code hands them on.
#pragma once
#include <memory>

#include "base/bytes.h"
#include "pixels/size.h"
#include "proto/video.h"

namespace qz::picture {

// What encoders and decoders here take: even, at least 2 x 2 and at most this.
inline constexpr Size largest_codable{4096, 2160};
inline bool codable(Size size) {
    return size.even() && size.width >= 2 && size.width <= largest_codable.width && size.height >= 2 &&
           size.height <= largest_codable.height;
}

// What one video frame can carry.
inline constexpr std::size_t largest_unit = proto::max_chunks * proto::chunk_data_size;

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

}  // namespace qz::picture
