// Pictures as the video code hands them on.
#pragma once
#include <memory>

#include "base/bytes.h"
#include "pixels/size.h"
#include "proto/video.h"

namespace qz::picture {

// What every encoder and decoder takes at most. Our own also take it standing, in all the macroblocks of H.264's level.
inline constexpr Size largest_codable{4096, 2160};
inline constexpr std::uint32_t most_rows = 4096, most_macroblocks = 36'864;
inline bool codable(Size size) {
    return size.even() && size.width >= 2 && size.width <= largest_codable.width && size.height >= 2 &&
           size.height <= most_rows && (size.width + 15) / 16 * ((size.height + 15) / 16) <= most_macroblocks;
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
    SharedBytes nv12, bgra;   // null when not wanted
    Rows changed = all_rows;  // since the picture that the same decoder gave before
};

}  // namespace qz::picture
