// The automatic quality of a session: a ladder of picture sizes and paces, climbed and left as the bit rate allows.
// Feedback (feedback.h) moves the bit rate; the host combines the viewers of a feed into what its encoder gets.
#pragma once
#include <cstdint>
#include <optional>
#include <span>

#include "base/clock.h"
#include "video/settings.h"

namespace qz::auto_quality {

using Applied = picture::Limits;

// What a step of the controller brought.
struct Change {
    std::optional<std::uint32_t> capacity;  // estimate of what the road carries, bit/s
    Applied applied;
    bool applied_changed = false;
    bool geometry_changed = false;  // size or pace
    bool key_frame_wanted = false;
};

// One viewer of a feed, as far as its quality counts.
struct Viewer {
    std::uint8_t mode = 0;
    Applied applied;
    std::optional<std::uint64_t> capacity;
    bool path_up = false;
    bool relayed = false;
};

// What the viewers of one feed ask of it together. No limits: leave the feed's as they are.
struct FeedQuality {
    std::uint8_t mode = 0;
    std::optional<Applied> limits;
};
FeedQuality feed_quality(std::span<const Viewer> viewers);

// What the viewers of all feeds leave to the encoders of this PC.
struct EncoderBudget {
    std::optional<std::uint32_t> bitrate_cap;  // for fixed modes
    bool rich_picture = false;
};
EncoderBudget encoder_budget(std::span<const Viewer> viewers);

}  // namespace qz::auto_quality
