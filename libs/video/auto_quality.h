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
    Applied applied;
    bool applied_changed = false;
    bool key_frame_wanted = false;
};

// Bit rates are bit/s, times ms. Rung 0 is the best.
struct AutoQuality {
    std::uint64_t target = 700'000;
    int rung = 3;
    Applied applied;

    std::optional<int> floor;                 // no better rung than this, while the PC is overloaded
    std::optional<std::uint64_t> capacity;    // estimate of what the road carries
    std::optional<std::uint64_t> ceiling;     // how far growth may raise that estimate
    std::optional<std::uint64_t> before_cut;  // target before the last congestion
    std::optional<std::uint64_t> base_rtt;
    bool ramp_up = true;                     // until the first congestion
    std::uint64_t on_rung = 0, growing = 0;  // time that counts towards the next climb and the next growth
    std::uint64_t silence = 0;
    std::uint32_t growths = 0, growth_period = 6;
    bool period_started = false;

    // A picture that changes little leaves the road unused. Then the full size is tried for a while.
    bool probing_up = false;
    std::uint64_t app_limited = 0, probe_up = 0, hold_off = 0;

    bool fast_link() const { return base_rtt && *base_rtt < 16; }
    void settle_rung();
    void grow(std::optional<std::uint64_t> cap);
    // The viewer has not answered for so long: a fifth less for every 4 s.
    Change report_silence(Clock::duration time);
    void end_probe_up();
    // Brings `applied` up to date, unless it is near enough.
    Change apply(bool key_frame_wanted = false);
};

inline constexpr std::uint64_t least_target = 200'000;  // however bad the road
std::uint64_t least_bitrate(int rung);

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
