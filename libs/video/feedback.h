// The quality controller of one seat. The side that sends video probes the viewer; from the answers it learns what the
// road carries (road_meter.h), and from that follow the pace of the video and the bit rate of the encoder.
// It belongs to the loop thread, like the seat.
#pragma once
#include <cstdint>
#include <deque>
#include <optional>

#include "base/clock.h"
#include "video/auto_quality.h"
#include "video/road_meter.h"

namespace qz::auto_quality {

struct Reply {
    std::uint64_t probe = 0, received = 0;
};

class Feedback {
public:
    explicit Feedback(Instant now) : ladder_(now) {}

    std::uint64_t received = 0;  // viewer: video bytes that arrived

    // Viewer: the answer to a probe, unless it comes too soon after the last one.
    std::optional<Reply> response(std::uint64_t probe, Instant now);

    // Sender. Video bytes that left, in order: whether of a key frame, and whether a picture begins with them.
    void sent(Instant at, std::uint64_t bytes, bool key, bool begins = false);
    // The number of a probe to send, when one is due.
    std::optional<std::uint64_t> tick(Instant now);
    std::uint64_t last_probe() const { return probes_; }  // its number
    // False: a key frame got lost, and a new one is needed.
    bool acknowledge(const Reply& reply, Instant now);
    // The viewer asks for a key frame. False: one is on its way to him, or is being made.
    bool key_frame_requested(Instant now);
    void note_load(bool overloaded, Instant now) { ladder_.note_load(overloaded, now); }
    void new_road() {
        rest();
        road_ = {};
        last_key_.reset();
        answered_ = 0;
    }
    void set_lossy(bool lossy) { road_.loses = lossy; }
    // For a seat that gets no video now: forgets the probes under way, so that silence is not held against it.
    void rest();

    void set_mode(std::uint8_t mode) { mode_ = mode > 3 ? 0 : mode; }  // 0 automatic, 1 to 3 fixed
    std::uint8_t mode() const { return mode_; }
    // What the encoder gets for this viewer.
    const Applied& applied() const { return ladder_.applied(); }
    // Whether that is all that the road carries, and not just all that was needed.
    bool road_is_full() const { return road_.full(); }
    // The viewer has answered nothing for a second: he may be gone, or his PC asleep.
    bool unanswered() const;
    std::uint32_t video_pace() const;  // bit/s for the video writer

private:
    struct Probe {
        std::uint64_t number;
        RoadMeter::Probe left;
    };
    void apply(Instant now);
    bool key_is_due(Instant now) const;          // it has been asked for, and does not leave yet
    Clock::duration silence(Instant now) const;  // since the first probe that waits for its answer

    std::uint8_t mode_ = 0;
    RoadMeter road_;
    Ladder ladder_;
    std::uint64_t probes_ = 0;
    std::deque<Probe> pending_;  // not answered yet
    std::optional<RoadMeter::Probe> last_probe_;
    std::uint64_t answered_ = 0;  // bytes before the last probe that was answered
    int silent_steps_ = 0;        // each halves the pace
    struct KeyFrame {
        Instant at;              // when the last of it left
        std::uint64_t from, to;  // bytes sent before it, and with it
    };
    std::optional<KeyFrame> last_key_;
    struct Request {
        Instant at;
        std::uint64_t rate;
    };
    std::optional<Request> key_requested_;
    std::optional<Instant> last_response_;
};

}  // namespace qz::auto_quality
