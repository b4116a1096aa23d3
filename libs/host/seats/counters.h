// What went through all sessions since the host started, for the log.
#pragma once
#include <cstdint>
#include <string>

namespace qz::host {

struct Counters {
    // Pictures of this PC
    std::uint64_t pictures_sent = 0, pictures_refused = 0;
    // The peers' input
    std::uint64_t buttons = 0, keys = 0;  // pressed
    std::uint64_t input_dropped = 0;
    // The peers' video
    std::uint64_t video_packets = 0;
    std::uint64_t video_unwanted = 0;  // from peers that were not let in
    std::uint64_t frames = 0;
    std::uint64_t key_requests = 0;

    std::string video_line, relay_line;  // as last looked at
};

}  // namespace qz::host
