// Pictures as the video code hands them on.
#pragma once
#include "base/shared_bytes.h"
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

struct Wanted {
    bool bgra = false, nv12 = false;

    bool any() const { return bgra || nv12; }
};

// Memory that pictures of one size are painted in, again and again.
struct Canvas {
    struct Form {
        std::span<std::uint8_t> bytes;
        std::uint64_t shows = 0;  // the picture there, by the number of the decoder that painted it; 0: another one
    };
    Form nv12, bgra;

    static std::size_t bytes(Size size) { return size.bgra_bytes() + size.yuv_bytes(); }
    static constexpr std::size_t most_bytes = most_macroblocks * 256 * 11 / 2;  // of any codable size
    Canvas(std::span<std::uint8_t> memory, Size size)
        : nv12{memory.subspan(size.bgra_bytes(), size.yuv_bytes())}, bgra{memory.first(size.bgra_bytes())} {}
};

// What was painted.
struct Painted {
    Wanted forms;             // none: there is no picture
    Rows changed = all_rows;  // since the picture that the same decoder painted before
};

struct DecodedPicture {
    Size size;
    SharedBytes nv12, bgra;   // null when not wanted
    Rows changed = all_rows;  // since the picture that the same decoder gave before
};

// The codes of failures after which no picture can be had for a while, whatever the peer sends.
enum NoPicture : int {
    no_decoder = 20'110,  // this PC can't start the process that decodes, or not without rights
    decoder_ends,         // what the peer sends ends it each time
};

}  // namespace qz::picture
