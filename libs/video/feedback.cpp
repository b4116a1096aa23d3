#include "video/feedback.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "diag/log.h"

namespace qz::auto_quality {
namespace {

constexpr Clock::duration usual_period = 1s, quick_period = 250ms;  // between probes
constexpr Clock::duration answer_limit = 4s;
constexpr auto silence_after = 3s;
constexpr auto response_pause = 100ms;
constexpr Clock::duration patience = 2s, silent_step = 250ms;    // without an answer
constexpr std::uint64_t least_calm = 3'000, most_calm = 60'000;  // ms
constexpr std::uint64_t shortest_window = 250, longest_window = 10'000;
constexpr std::uint64_t long_queue = 150, severe_queue = 400;                 // of the video writer
constexpr std::uint64_t short_rise = 30, long_rise = 100, severe_rise = 250;  // of the round trip
constexpr std::uint64_t least_congestion = 1'500;
constexpr std::uint64_t most_rate = 10'000'000'000;
constexpr std::uint64_t longest_rtt = 60'000;
constexpr std::uint64_t first_bytes = 150'000, first_pace = 8'000'000, near_pace = 40'000'000;
constexpr std::uint64_t least_fixed_pace = 600'000;  // half as much again as the fixed modes' least bit rate

std::uint64_t less(std::uint64_t from, std::uint64_t part) { return from > part ? from - part : 0; }
std::uint64_t rate(std::uint64_t bytes, std::uint64_t time) { return std::min(bytes * 8000 / time, most_rate); }
std::uint32_t pace_of(std::uint64_t rate, std::uint64_t least) {
    return std::uint32_t(std::clamp<std::uint64_t>(rate, least, std::numeric_limits<std::uint32_t>::max()));
}
std::uint64_t millis(Clock::duration time) { return std::uint64_t(time / 1ms); }

std::string text(const Applied& applied) {
    return fmt::format("Applied {{ bitrate: {}, frame_ms: {}, max_size: ({}, {}) }}", applied.bitrate, applied.frame_ms,
                       applied.width, applied.height);
}

}  // namespace

Clock::duration Feedback::probe_period() const {
    const bool starting = !answered_ && starting_probes_ < 3;
    const bool racing = quality_.ramp_up && quality_.target < 12'000'000 && baseline_rtt_ && *baseline_rtt_ <= 80;
    return starting || racing ? quick_period : usual_period;
}

std::optional<std::uint64_t> Feedback::tick(Instant now) {
    const auto period = probe_period();
    silent_steps_ = int(std::clamp<Clock::duration>(elapsed(last_answer_, now) - patience, 0ms, 4s) / silent_step);
    const bool first = !answered_ && starting_probes_ == 0 && pending_.empty();
    if (!first && elapsed(last_tick_, now) < period) return std::nullopt;
    last_tick_ = now;

    if (const auto silence = elapsed(last_answer_, now); silence > silence_after) {
        const auto change = quality_.report_silence(silence - std::exchange(reported_silence_, silence));
        if (change.applied_changed)
            diag("Auto: feedback timeout, silence_ms={} target_bps={} applied={}; доставка не подтверждена",
                 millis(silence), quality_.target, text(quality_.applied));
    }
    // One that got lost must not leave us without an answer until its time is over.
    while (!pending_.empty() && elapsed(pending_.front().sent, now) > answer_limit) pending_.pop_front();
    if (!pending_.empty() && elapsed(pending_.back().sent, now) < (answered_ ? usual_period : period))
        return std::nullopt;
    ++starting_probes_;
    pending_.push_back({++probes_, now, offered, offered_key, 0});
    return probes_;
}

std::optional<Reply> Feedback::response(std::uint64_t probe, Instant now) {
    if (last_response_ && now < *last_response_ + response_pause) return std::nullopt;
    last_response_ = now;
    return Reply{probe, received};
}

void Feedback::rest(Instant now) {
    pending_.clear();
    previous_.reset();
    baseline_rtt_.reset();
    last_tick_ = last_answer_ = now;
    reported_silence_ = {};
    silent_steps_ = 0;
    queue_ms = 0;
    starting_probes_ = 0;
}

void Feedback::set_mode(std::uint8_t mode, Instant now) {
    if (mode > 3) mode = 0;
    if (mode == mode_) return;
    mode_ = mode;
    rest(now);
    quality_.end_probe_up();
    quality_.growing = quality_.on_rung = quality_.silence = 0;
    quality_.apply();
}

std::uint32_t Feedback::video_pace() const {
    // Nobody measures the road then, but what was learned of it holds: each key frame would overrun a narrow one.
    if (mode_ != 0 && direct) return quality_.capacity ? pace_of(*quality_.capacity * 85 / 100, least_fixed_pace) : 0;
    // The fixed modes' rates for a 1920 x 1080 picture over a relay, and half as much again.
    switch (mode_) {
        case 1:
            return 14'138'181;
        case 2:
            return 6'126'544;
        case 3:
            return 10'139'904;
    }
    const std::uint64_t applied = quality_.applied.bitrate;
    const auto roomy = applied + applied / 2;
    auto pace = std::max<std::uint64_t>(roomy, 800'000);
    // The first pictures are large, and need not wait for the bit rate to grow.
    if (offered < first_bytes) pace = std::max(pace, first_pace);
    if (quality_.fast_link()) pace = std::max(pace, near_pace);
    if (const auto capacity = quality_.capacity)
        pace = std::max(*capacity * 85 / 100, congested_ ? 0 : std::min(*capacity * 105 / 100, roomy));
    // What fills a road that has become narrow keeps the answers from coming that would tell so.
    if (direct) pace >>= silent_steps_;
    // The encoder makes no less. Were the pace slower, its queue would hide for good that the road is better again.
    return pace_of(pace, least_target);
}

std::optional<Change> Feedback::acknowledge(const Reply& reply, Instant now) {
    const auto asked = std::ranges::find(pending_, reply.probe, &Probe::number);
    if (asked == pending_.end() || elapsed(asked->sent, now) > answer_limit) return std::nullopt;
    if (previous_ && reply.received < previous_->delivered) return std::nullopt;
    auto probe = *asked;
    pending_.erase(pending_.begin(), asked + 1);
    probe.delivered = reply.received;
    answered_ = true;
    last_answer_ = now;
    reported_silence_ = {};
    silent_steps_ = 0;
    const std::uint64_t queue = std::exchange(queue_ms, 0);
    const auto rtt = millis(elapsed(probe.sent, now));
    const auto before = std::exchange(previous_, probe);
    if (!before) {
        baseline_rtt_ = rtt;
        diag("Auto: feedback baseline rtt_ms={} queue_ms={}; байтовый ACK, не показ", rtt, queue);
        return std::nullopt;
    }

    const auto apart = elapsed(before->sent, probe.sent);
    Change change;
    if (millis(apart) > longest_window) {
        change = quality_.report_silence(apart);
    } else {
        if (millis(apart) >= shortest_window) learn(measure(*before, probe, queue, rtt));
        change = quality_.apply();
    }
    change.key_frame_wanted = queue >= severe_queue;
    if (change.applied_changed)
        diag(
            "Auto: offered={} delivered={} window_ms={} queue_ms={} rtt_ms={} target_bps={} applied={} "
            "capacity_bps={}; "
            "byte ACK, не показ",
            less(probe.offered, before->offered), probe.delivered - before->delivered, millis(apart), queue, rtt,
            quality_.target, text(change.applied), quality_.capacity.value_or(0));
    return change;
}

void Feedback::learn(const Window& window) {
    quality_.silence = 0;
    estimate_capacity(window);
    const bool probing = probe_up(window);
    watch_load(window);
    if (window.congestion > 0)
        cut(window);
    else
        count_growth(window, probing);
    look_for_return(window);
    quality_.settle_rung();
}

Feedback::Window Feedback::measure(const Probe& from, const Probe& to, std::uint64_t queue, std::uint64_t rtt) {
    Window w{.time = millis(elapsed(from.sent, to.sent)), .queue = queue, .rtt = rtt};
    const auto arrived = to.delivered - from.delivered;
    w.offered = std::min(less(to.offered, from.offered), std::uint64_t(1) << 40);
    w.delivered = std::min(w.offered, arrived);
    w.offered_rate = rate(w.offered, w.time);
    w.delivered_rate = rate(w.delivered, w.time);

    const auto capped_rtt = std::min(rtt, longest_rtt);
    const auto base = quality_.base_rtt.value_or(capped_rtt);
    w.rise = less(capped_rtt, base);

    // What is on its way beyond one round trip waits in some queue, unless it got lost.
    backlog_ = less(backlog_ + w.offered, arrived);
    if (direct && w.rise < short_rise) backlog_ = 0;
    const auto usual_rtt = std::min(quality_.base_rtt.value_or(60), longest_rtt);
    if (backlog_ > std::max<std::uint64_t>(std::max(w.offered_rate, w.delivered_rate) * usual_rtt / 8000, 8192)) {
        congested_time_ += w.time;
        congested_bytes_ += w.delivered;
    } else {
        congested_time_ = congested_bytes_ = 0;
    }

    quality_.base_rtt = capped_rtt < base ? capped_rtt : base + w.rise / 64;

    const bool key = to.offered_key != from.offered_key;  // its burst tells nothing
    w.used = w.offered_rate * 100 >= quality_.target * 50;
    w.short_delivery = !key && w.used && w.delivered_rate * 100 < w.offered_rate * 80;
    if (w.rise >= long_rise) {
        ++rises_;
        rising_time_ += w.time;
        rising_bytes_ += w.delivered;
    } else {
        rises_ = 0;
        rising_time_ = rising_bytes_ = 0;
    }
    w.queue_grows = rises_ >= 2;
    w.confirmed = queue >= long_queue || w.short_delivery || key || w.queue_grows;

    w.anything_offered = w.offered * 8000 >= w.time;
    if (queue >= severe_queue || (w.rise >= severe_rise && w.confirmed))
        w.congestion = 2;
    else if (w.rise >= long_rise)
        w.congestion = w.confirmed;
    else
        w.congestion = queue >= long_queue || w.short_delivery;
    if (w.short_delivery && w.delivered * 8000 < w.time && w.anything_offered) w.congestion = 2;
    congested_ = w.congestion > 0;

    w.clean = queue < long_queue && w.rise < long_rise && w.anything_offered && !w.short_delivery && !overloaded &&
              w.delivered_rate * 100 >= w.offered_rate * 90;
    return w;
}

void Feedback::estimate_capacity(const Window& w) {
    auto& q = quality_;
    std::optional<std::uint64_t> sustained, rising;
    if (congested_time_ >= least_congestion && (w.rise < long_rise || w.confirmed))
        sustained = rate(congested_bytes_, congested_time_);
    if (w.queue_grows && w.used) rising = rate(rising_bytes_, rising_time_);
    const bool calm = w.rise < long_rise && w.queue < long_queue && !w.short_delivery;
    if (q.returning && calm) return;

    const bool more_than_thought = w.used && q.capacity && w.delivered_rate > *q.capacity * 110 / 100;
    const bool at_the_limit = (w.queue >= long_queue && w.used) || w.short_delivery || sustained || rising;
    auto estimate = sustained.value_or(rising.value_or(w.delivered_rate));
    if ((at_the_limit || more_than_thought) && estimate > 0) {
        if (sustained) congested_time_ = congested_bytes_ = 0;
        if (!(calm && q.capacity && estimate < *q.capacity)) {
            if (q.capacity && estimate >= *q.capacity) estimate = (estimate + 4 * *q.capacity) / 5;
            q.capacity = q.ceiling = estimate;
            if (estimate * 75 / 100 < q.target) {
                q.target = std::max(estimate * 75 / 100, least_target);
                q.ramp_up = false;
            }
            if (!sustained && !q.probing_up) clean_capacity_ = estimate;
        }
    }
    // What went through without trouble is no more than three quarters of what would.
    if (calm && !rising && w.delivered_rate * 100 >= w.offered_rate * 90 && q.capacity &&
        w.offered_rate * 100 / 75 > *q.capacity)
        q.capacity = q.ceiling = w.offered_rate * 100 / 75;
}

bool Feedback::probe_up(const Window& w) {
    auto& q = quality_;
    const bool before = q.probing_up || q.hold_off > 0;
    q.hold_off = less(q.hold_off, w.time);
    const bool possible = w.offered > 0 && w.delivered * 100 >= w.offered * 95 && !slow_capture && w.congestion == 0 &&
                          w.rtt <= 500 && q.rung >= 3 && clean_capacity_.value_or(600'000) >= 600'000;
    if (!possible) {
        q.end_probe_up();
    } else if (q.probing_up) {
        q.probe_up = w.used ? q.probe_up + w.time : 0;
        if (q.probe_up >= 4'000) q.end_probe_up();
    } else if (w.used) {
        q.app_limited = 0;
    } else if (q.hold_off == 0) {
        q.app_limited += w.time;
        q.probing_up = q.app_limited >= 3'000;
    }
    const bool probing = before || q.probing_up;
    if (probing && !w.idle()) q.growing = q.on_rung = 0;
    return probing;
}

void Feedback::watch_load(const Window& w) {
    auto& q = quality_;
    if (!overloaded) {
        overloaded_time_ = 0;
        relaxed_time_ += w.time;
        if (relaxed_time_ >= 30'000) {
            q.floor.reset();
            floor_latched_ = false;
        }
        return;
    }
    relaxed_time_ = 0;
    overloaded_time_ += w.time;
    if (overloaded_time_ < 4'000 || q.rung > 4 || floor_latched_) return;
    q.floor = ++q.rung;
    q.on_rung = overloaded_time_ = 0;
    floor_latched_ = true;
}

// After a bad spell the estimate of it would keep the picture coarse for minutes. When all has been well for a while,
// the road is tried anew, up to what it carried before; each time that this fails the next try comes later.
void Feedback::look_for_return(const Window& w) {
    auto& q = quality_;
    if (w.congestion > 0 || w.rise >= long_rise) {
        clean_time_ = 0;
        if (std::exchange(q.returning, false)) calm_needed_ = std::min(calm_needed_ * 2, most_calm);
        return;
    }
    clean_time_ += w.time;
    if (w.used && w.clean) carried_ = std::max(carried_, w.delivered_rate);
    if (const auto enough = carried_ * 3 / 4; q.returning && q.target >= enough) {
        q.target = enough;
        q.returning = q.ramp_up = false;
        calm_needed_ = least_calm;
    }
    if (q.returning || clean_time_ < calm_needed_ || q.target >= carried_ / 2) return;
    q.returning = q.ramp_up = true;
    q.capacity.reset();
    q.ceiling.reset();
    q.before_cut.reset();
}

void Feedback::cut(const Window& w) {
    auto& q = quality_;
    q.before_cut = q.target;
    q.ramp_up = false;
    q.target = q.target * (w.congestion == 2 ? 70 : 90) / 100;
    if (const auto cap = growth_cap()) q.target = std::min(q.target, *cap);
    q.growths = 0;
    q.growing = q.on_rung = 0;
    if (std::exchange(q.period_started, false)) q.growth_period = std::min(q.growth_period * 2, 12u);
}

std::optional<std::uint64_t> Feedback::growth_cap() const {
    if (!quality_.capacity) return std::nullopt;
    return *quality_.capacity * 75 / 100;
}

void Feedback::count_growth(const Window& w, bool probing) {
    auto& q = quality_;
    const bool counts = probing ? w.idle() : (w.anything_offered && q.rung >= 4) || w.used || w.idle();
    if (w.rise >= long_rise || !counts) return;
    q.growing += w.time;
    if (!overloaded) q.on_rung += w.time;
    const std::uint64_t interval = !q.ramp_up ? 3'000 : q.fast_link() ? 250 : 1'000;
    if (q.growing < interval) return;
    q.growing = 0;
    if (q.rung < 4 && !w.idle() && w.offered_rate * 100 < q.target * 70) return;
    auto cap = growth_cap();
    // With little to send nothing shows how much the road carries: no further than the next rung.
    if (w.idle() && !cap && !q.fast_link()) cap = least_bitrate(q.rung - 1) * 130 / 100;
    q.grow(cap);
}

}  // namespace qz::auto_quality
