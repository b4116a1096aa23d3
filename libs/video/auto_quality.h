// The automatic quality of a session: a ladder of picture sizes and paces, and what the viewers of a feed get together.
#pragma once
#include <cstdint>
#include <optional>
#include <span>

#include "base/clock.h"
#include "video/settings.h"

namespace qz::auto_quality {

using Applied = picture::Limits;

// However bad a road seems to be, moving pictures get this.
inline constexpr std::uint64_t least_bitrate = 200'000;

// Finds the size and pace of moving pictures for a bit rate. Rung 0 is the best.
class Ladder {
public:
    explicit Ladder(Instant now) : content_(now) {}

    // To be called often. Small changes of the bit rate are left out.
    void climb(std::uint64_t bitrate, Instant now);
    // Whether this PC makes pictures too slowly. After a while it is asked for less, until it has had no trouble for
    // some time: longer when that was too early the last time.
    void note_load(bool overloaded, Instant now);

    const Applied& applied() const { return applied_; }

private:
    int rung_ = 1;
    Instant content_;  // when this rung was right last
    Applied applied_;
    bool overloaded_ = false;
    std::optional<Instant> load_changed_, relieved_;
    Clock::duration relief_wait_{};
    int floor_ = 0;  // no better rung than this
};

// One viewer of a feed, as far as its quality counts.
struct Viewer {
    std::uint8_t mode = 0;
    Applied applied;
    bool relayed = false;
    std::uint32_t picture_ms = 0;  // that he needs for each; 0: he keeps up
};

// What the viewers of one feed ask of it together.
struct FeedQuality {
    std::uint8_t mode = 0;
    std::optional<Applied> limits;             // of the automatic mode; nothing: leave the feed's as they are
    std::optional<std::uint32_t> bitrate_cap;  // for fixed modes
    bool rich_picture = false;
    std::uint32_t picture_ms = 0;
};
// Who can take less than a quarter of what the best viewer gets does not count: he would spoil it for all others.
FeedQuality feed_quality(std::span<const Viewer> viewers);

}  // namespace qz::auto_quality
