#include "video/feedback.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "diag/log.h"

namespace qz::auto_quality {
namespace {

constexpr auto response_pause = 100ms;                             // of the viewer
constexpr Clock::duration least_period = 105ms, idle_period = 1s;  // between probes
constexpr std::uint64_t worth_a_probe = 4'000;                     // bytes since the last one
constexpr Clock::duration answer_limit = 4s;
// A probe right behind a burst proves most. Over a relay it overtakes the burst, and should be a little later.
constexpr Clock::duration behind_burst = 4ms, best_wait = 50ms;

// Without an answer. What fills a road that has become narrow keeps the answers away that would tell so.
constexpr Clock::duration usual_round_trip = 200ms;  // before the first answer
constexpr Clock::duration ask_again = 100ms;         // after a round trip
constexpr Clock::duration patience = 200ms;          // likewise
constexpr Clock::duration silent_step = 100ms;
constexpr int most_silent_steps = 8;

constexpr auto same_trouble = 3s;           // from one lost key frame to the next
constexpr auto key_frame_takes = 500ms;     // until it leaves, at most
constexpr std::int64_t key_share = 4;       // a key frame that was a smaller part of what got lost may be whole
constexpr std::uint64_t for_pictures = 80;  // percent of what the road carries; the rest is for parity, sound and input
constexpr Clock::duration long_queue = 40ms;  // then it shall get shorter
constexpr std::uint64_t while_queued = 75;    // percent

}  // namespace

std::optional<Reply> Feedback::response(std::uint64_t probe, Instant now) {
    if (last_response_ && now < *last_response_ + response_pause) return std::nullopt;
    last_response_ = now;
    return Reply{probe, received};
}

std::optional<std::uint64_t> Feedback::tick(Instant now) {
    while (!pending_.empty() && elapsed(pending_.front().left.at, now) > answer_limit) pending_.pop_front();
    const auto round_trip = road_.round_trip().value_or(usual_round_trip);
    const auto silence = this->silence(now);
    silent_steps_ =
        int(std::clamp<std::int64_t>((silence - round_trip - patience) / silent_step, 0, most_silent_steps));
    apply(now);

    const auto probe = road_.probe(now);
    if (last_probe_) {
        const bool wanted = probe.sent - last_probe_->sent >= worth_a_probe || silence > round_trip + ask_again;
        const auto period =
            (wanted ? least_period : idle_period) + ((probe.quiet < behind_burst) == road_.loses ? 0ms : best_wait);
        if (elapsed(last_probe_->at, now) < period) return std::nullopt;
    }
    last_probe_ = probe;
    pending_.push_back({++probes_, probe});
    return probes_;
}

bool Feedback::unanswered() const { return silent_steps_ == most_silent_steps; }

Clock::duration Feedback::silence(Instant now) const {
    return pending_.empty() ? Clock::duration(0) : elapsed(pending_.front().left.at, now);
}

void Feedback::sent(Instant at, std::uint64_t bytes, bool key, bool begins) {
    const auto before = road_.probe(at).sent;
    road_.sent(at, bytes);
    if (!key) return;
    last_key_ = {at, begins || !last_key_ ? before : last_key_->from, before + bytes};
}

bool Feedback::acknowledge(const Reply& reply, Instant now) {
    const auto asked = std::ranges::find(pending_, reply.probe, &Probe::number);
    if (asked == pending_.end()) return true;
    const auto probe = asked->left;
    pending_.erase(pending_.begin(), asked + 1);
    silent_steps_ = 0;
    const bool arrived = road_.answered(probe, reply.received, now);
    const auto from = std::exchange(answered_, probe.sent);
    apply(now);
    if (arrived || !last_key_) return true;
    const auto of_key = std::int64_t(std::min(last_key_->to, probe.sent) - std::max(last_key_->from, from));
    if (of_key * key_share < std::int64_t(probe.sent - from) || key_is_due(now)) return true;
    key_requested_ = {now, road_.rate()};
    return false;
}

bool Feedback::key_is_due(Instant now) const {
    return key_requested_ && elapsed(key_requested_->at, now) < key_frame_takes &&
           !(last_key_ && last_key_->at > key_requested_->at);
}

bool Feedback::key_frame_requested(Instant now) {
    if (last_key_ && elapsed(last_key_->at, now) < road_.round_trip().value_or(Clock::duration(0))) return false;
    if (key_is_due(now)) return false;
    road_.lost_picture(now);
    // A road that also lost the probes is full. So it is when the key frame that was sent last time did not get there
    // either, and the answers have not told why.
    const bool overdue = silence(now) > road_.round_trip().value_or(usual_round_trip) + ask_again;
    if (overdue ||
        (key_requested_ && elapsed(key_requested_->at, now) < same_trouble && road_.rate() >= key_requested_->rate))
        road_.overrun(overdue ? 4 : 2);
    key_requested_ = {now, road_.rate()};
    apply(now);
    return true;
}

void Feedback::rest() {
    road_.rest();
    pending_.clear();
    last_probe_.reset();
    silent_steps_ = 0;
}

void Feedback::apply(Instant now) {
    const auto before = applied();
    ladder_.climb((road_.rate() >> silent_steps_) * for_pictures / 100, now);
    if (const auto& [frame_ms, width, height, bitrate] = applied(); applied() != before)
        diag("Auto: road_bps={} queue_ms={} silent={} applied={}x{} {} ms {} bps", road_.rate(), road_.queue() / 1ms,
             silent_steps_, width, height, frame_ms, bitrate);
}

std::uint32_t Feedback::video_pace() const {
    const auto rate =
        (road_.queue() > long_queue ? road_.rate() * while_queued / 100 : road_.short_rate()) >> silent_steps_;
    return std::uint32_t(std::clamp<std::uint64_t>(rate, least_bitrate, std::numeric_limits<std::uint32_t>::max()));
}

}  // namespace qz::auto_quality
