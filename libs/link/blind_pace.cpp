#include "link/blind_pace.h"

#include <algorithm>

namespace qz::link {
namespace {

constexpr std::size_t per_question = 8;  // messages: 10 KB
constexpr std::size_t most_open = 128;
constexpr auto queue_starts = 10ms, queue_long = 40ms;  // beyond the shortest round trip
constexpr Clock::duration least_wait = 20ms, most_wait = 600ms;
constexpr double least_loss = 0.01;
constexpr auto pause = 2s;  // after which the road may be another one

}  // namespace

std::size_t BlindPace::room(Instant now) {
    if (elapsed(last_sent_, now) >= pause) {
        open_.clear();
        most_open_ = 1;
        shortest_.reset();
        wait_ = most_wait;
    }
    if (!open_.empty() && elapsed(open_.front().asked, now) >= wait_) {
        for (; !open_.empty(); open_.pop_front()) note_loss(true);
        most_open_ = 1;
        wait_ = std::min(2 * wait_, most_wait);
    }
    const auto taken = open_.size() * per_question + since_question_, all = most_open_ * per_question;
    return all - std::min(all, taken);
}

std::optional<std::uint64_t> BlindPace::sent(Instant now) {
    last_sent_ = now;
    if (++since_question_ < per_question) return std::nullopt;
    since_question_ = 0;
    open_.push_back({++last_token_, now});
    return last_token_;
}

void BlindPace::note_loss(bool lost) { loss_ = std::max(least_loss, loss_ + ((lost ? 1 : 0) - loss_) / 32); }

bool BlindPace::answered(std::uint64_t token, Instant now) {
    const auto found = std::ranges::find(open_, token, &Question::token);
    if (found == open_.end()) return false;
    const auto trip = elapsed(found->asked, now);
    shortest_ = std::min(shortest_.value_or(trip), trip);
    wait_ = std::clamp<Clock::duration>(2 * trip, least_wait, most_wait);
    for (auto lost = open_.begin(); lost != found; ++lost) note_loss(true);
    note_loss(false);
    const bool lost_some = found != open_.begin(), queues = trip >= *shortest_ + queue_long;
    open_.erase(open_.begin(), found + 1);
    if (!lost_some && !queues) {
        if (trip < *shortest_ + queue_starts) most_open_ = std::min(most_open, most_open_ + 1);
    } else if (elapsed(fewer_since_, now) >= trip) {  // what is under way still answers late
        fewer_since_ = now;
        most_open_ = std::max<std::size_t>(1, lost_some ? most_open_ / 2 : most_open_ * 3 / 4);
    }
    return true;
}

}  // namespace qz::link
