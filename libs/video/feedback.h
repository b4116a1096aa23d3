// The quality controller of one seat. The side that sends video probes the viewer; each answer says how many bytes
// arrived. From that it learns what the road carries, moves the bit rate and paces the video.
// It belongs to the loop thread, like the seat.
#pragma once
#include <cstdint>
#include <deque>
#include <optional>

#include "base/clock.h"
#include "video/auto_quality.h"

namespace qz::auto_quality {

struct Reply {
    std::uint64_t probe = 0, received = 0;
};

class Feedback {
public:
    explicit Feedback(Instant now) : last_tick_(now), last_answer_(now) {}

    // Kept by whoever sends or receives the video.
    std::uint64_t received = 0;     // viewer: video bytes that arrived
    std::uint64_t offered = 0;      // sender: video bytes that went out
    std::uint64_t offered_key = 0;  // sender: those of key frames
    std::uint32_t queue_ms = 0;     // sender: longest wait of the video writer since the last answer, at most 60,000
    // Sender: datagrams may get lost for good, and answers wait behind pictures. Not so over a relay.
    bool direct = false;
    // The feed's load, copied in before acknowledge.
    bool slow_capture = false;
    bool overloaded = false;

    // Sender, automatic mode. The number of a probe to send, when one is due.
    std::optional<std::uint64_t> tick(Instant now);
    // Sender, automatic mode: the viewer's answer. Nothing when it tells nothing.
    std::optional<Change> acknowledge(const Reply& reply, Instant now);
    // Viewer: the answer to a probe, unless it comes too soon after the last one.
    std::optional<Reply> response(std::uint64_t probe, Instant now);

    void set_mode(std::uint8_t mode, Instant now);  // 0 automatic, 1 to 3 fixed; others count as 0
    std::uint8_t mode() const { return mode_; }
    // For a seat that gets no video now: forgets the probes under way, so that silence is not held against it.
    void rest(Instant now);

    const Applied& applied() const { return quality_.applied; }
    std::optional<std::uint64_t> capacity() const { return quality_.capacity; }
    std::uint32_t video_pace() const;  // bit/s for the video writer; 0: as fast as it goes

private:
    struct Probe {
        std::uint64_t number;
        Instant sent;
        std::uint64_t offered, offered_key;
        std::uint64_t delivered;  // the viewer's count, once it has answered
    };
    // What lies between the sending of two answered probes. Rates are bit/s, times ms.
    struct Window {
        std::uint64_t time = 0, queue = 0, rtt = 0;
        std::uint64_t rise = 0;  // over the usual round trip
        std::uint64_t offered = 0, delivered = 0, offered_rate = 0, delivered_rate = 0;
        bool anything_offered = false;
        bool used = false;            // enough was offered to tell what the road carries
        bool short_delivery = false;  // much less arrived than was offered
        bool queue_grows = false;     // round trips were long more than once
        bool confirmed = false;       // a long round trip has a reason
        bool clean = false;           // something was sent, and all is well
        int congestion = 0;           // 1 mild, 2 severe

        bool idle() const { return clean && !used; }  // the picture changes little
    };

    Window measure(const Probe& from, const Probe& to, std::uint64_t queue, std::uint64_t rtt);
    void learn(const Window& window);
    void estimate_capacity(const Window& window);
    bool probe_up(const Window& window);  // whether the full size is on trial, or was until lately
    void watch_load(const Window& window);
    void cut(const Window& window);
    void count_growth(const Window& window, bool probing);
    std::optional<std::uint64_t> growth_cap() const;
    void look_for_return(const Window& window);
    Clock::duration probe_period() const;

    std::uint8_t mode_ = 0;
    AutoQuality quality_;

    std::uint64_t probes_ = 0;
    std::uint32_t starting_probes_ = 0;
    std::deque<Probe> pending_;  // not answered yet, each of the last 4 s
    std::optional<Probe> previous_;
    bool answered_ = false;
    std::optional<std::uint64_t> baseline_rtt_;  // of the first answer
    Instant last_tick_, last_answer_;
    Clock::duration reported_silence_{};
    int silent_steps_ = 0;  // each halves the pace on a direct road
    std::optional<Instant> last_response_;

    std::uint64_t backlog_ = 0;  // bytes on their way
    std::uint64_t congested_time_ = 0, congested_bytes_ = 0;
    std::uint64_t rising_time_ = 0, rising_bytes_ = 0;
    std::uint32_t rises_ = 0;
    std::optional<std::uint64_t> clean_capacity_;  // estimated without congestion
    std::uint64_t overloaded_time_ = 0, relaxed_time_ = 0;
    bool floor_latched_ = false;
    bool congested_ = false;
    std::uint64_t carried_ = 0;         // the most that went through without trouble
    std::uint64_t clean_time_ = 0;      // since the last trouble
    std::uint64_t calm_needed_ = 3000;  // of that, before the road is tried anew
};

}  // namespace qz::auto_quality
