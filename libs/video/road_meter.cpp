#include "video/road_meter.h"

#include <algorithm>
#include <utility>

#include "video/auto_quality.h"

namespace qz::auto_quality {
namespace {

constexpr std::uint64_t least_rate = least_bitrate * 5 / 4, most_rate = 1'000'000'000;
constexpr std::uint64_t fastest_rise = 4;        // times the old rate, with one answer
constexpr std::uint64_t deepest_fall = 70;       // percent of the old rate that are left, likewise
constexpr std::uint64_t after_loss = 60;         // percent of what came: the next key frame has to get there
constexpr std::size_t answers_to_believe = 3;    // late ones in a row
constexpr Clock::duration blur = 2ms;            // answers are no more exact than that
constexpr Clock::duration late = 30ms;           // mostly more than a busy PC explains
constexpr Clock::duration own_burst = 40ms;      // that the video writer sends in advance
constexpr std::uint64_t telling_bytes = 12'000;  // fewer don't fill a road
constexpr std::uint64_t heavy_loss = 10;         // percent; less gets lost at random
constexpr std::uint64_t burst = 64'000;          // bytes
constexpr std::uint64_t believed = 30'000'000;   // bit/s that less than a burst can prove,
constexpr std::uint64_t doubted = 15'000'000;    // and once a road has been full
constexpr std::uint64_t bold_step = 150, careful_step = 125;  // percent of what has lasted that may be tried for long
constexpr Clock::duration bold_after =
    10s;                                 // of a film, which alone can't prove that the road carries more than it takes
constexpr std::uint64_t filled = 60;     // percent
constexpr Clock::duration period = 15s;  // after two of them a longer round trip counts as the usual one
constexpr Clock::duration longest_history = 4s;

std::uint64_t rate_of(std::uint64_t bytes, Clock::duration time) {
    return std::uint64_t(double(bytes) * 8e9 / double(std::max(time, blur).count()));
}

}  // namespace

void RoadMeter::sent(Instant at, std::uint64_t bytes) {
    recent_.push_back({at, sent_});
    last_sent_ = at;
    sent_ += bytes;
    while (elapsed(recent_.front().at, at) > longest_history) recent_.pop_front();
}

std::optional<Clock::duration> RoadMeter::round_trip() const {
    return shortest_[0] && shortest_[1] ? std::min(shortest_[0], shortest_[1]) : std::max(shortest_[0], shortest_[1]);
}

void RoadMeter::note_round_trip(Clock::duration time, bool quiet, Instant now) {
    if (any_quiet_ && elapsed(period_began_, now) > period) {
        shortest_ = {std::nullopt, shortest_[0]};
        period_began_ = now;
        any_quiet_ = false;
    }
    any_quiet_ |= quiet;
    shortest_[0] = std::min(shortest_[0].value_or(time), time);
}

bool RoadMeter::answered(const Probe& probe, std::uint64_t received, Instant now) {
    const auto time = elapsed(probe.at, now);
    note_round_trip(time, probe.quiet > own_burst, now);
    queue_ = time - *round_trip();
    const auto before = std::exchange(last_, Answer{probe, received, now});
    if (!before || received < before->received) {
        least_missing_.reset();
        return true;
    }
    const auto left = probe.sent - before->probe.sent, came = received - before->received;

    // Bytes that had left and not come.
    std::uint64_t missing = left - std::min(left, came);
    if (!loses) {
        const auto all = std::int64_t(probe.sent - received);
        least_missing_ = std::min(least_missing_.value_or(all), all);
        missing = std::uint64_t(all - *least_missing_);
    }
    // What came since the last answer. More is proven when the road was idle until some of these bytes left.
    auto proven = rate_of(came, std::max(elapsed(before->at, now), elapsed(before->probe.at, probe.at)));
    for (const auto& [at, earlier] : recent_)
        if (earlier + missing < probe.sent)
            proven = std::max(proven, rate_of(probe.sent - earlier - missing, elapsed(at, probe.at) + queue_ + blur));
    const auto lasts = [&](std::uint64_t bytes, Clock::duration time) {
        if (bytes > burst) lasted_ = std::max(lasted_, rate_of(bytes - burst, time));
    };
    for (const auto& [at, earlier] : recent_)
        if (earlier + missing < probe.sent)
            lasts(probe.sent - earlier - missing, elapsed(at, probe.at) + queue_ + blur);
    for (const auto& earlier : answers_)
        lasts(received - earlier.received, std::max(elapsed(earlier.at, now), elapsed(earlier.probe.at, probe.at)));
    answers_.push_back(*last_);
    const auto& first = answers_.front();
    if (rate_of(received - first.received, elapsed(first.at, now)) * 100 < rate() * filled) filled_since_ = now;
    bold_ = elapsed(filled_since_, now) > bold_after;
    while (elapsed(answers_.front().at, now) > 1s) answers_.pop_front();
    while (!recent_.empty() && recent_.front().before < probe.sent) recent_.pop_front();

    const bool lossy = loses && missing * 100 > left * heavy_loss;
    const bool waiting = !loses && missing * 8 > rate_ * std::uint64_t((late + own_burst) / 1ms) / 1000;
    if (left < telling_bytes || !(lossy || waiting || queue_ > late)) {
        full_rates_.clear();
        set_rate(std::max(rate_, proven));
        return true;
    }
    if (lossy) {
        full_rates_.clear();
        proven = proven * after_loss / 100;
    }
    full_rates_.push_back(proven);
    if (full_rates_.size() > answers_to_believe) full_rates_.pop_front();
    const auto carried = std::ranges::max(full_rates_);
    const bool sure = lossy || full_rates_.size() == answers_to_believe;
    set_rate(sure ? carried : std::max(carried, rate_ * deepest_fall / 100));
    full_rate_ = rate_;
    lasted_ = std::min(lasted_, rate_);
    lost_picture(now);
    return !lossy;
}

std::uint64_t RoadMeter::lasting() const {
    if (!loses) return most_rate;
    const auto tried = lasted_ * (found_end_ && !bold_ ? careful_step : bold_step) / 100;
    return std::max(found_end_ ? doubted : believed, tried);
}

void RoadMeter::set_rate(std::uint64_t rate) {
    rate_ = std::clamp(std::min(rate, rate_ * fastest_rise), least_rate, most_rate);
}

void RoadMeter::overrun(unsigned parts) {
    full_rates_.clear();
    set_rate(rate_ / parts);
}

void RoadMeter::rest() {
    last_.reset();
    recent_.clear();
    answers_.clear();
    full_rates_.clear();
    queue_ = {};
}

}  // namespace qz::auto_quality
