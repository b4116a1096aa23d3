#include "video/decode_queue.h"

#include <algorithm>

namespace qz::picture {
namespace {

constexpr std::size_t most_jobs = 6;
constexpr auto longest_wait = 250ms;
constexpr auto show_again = 100ms;  // while newer frames keep coming

bool is_key(const DecodeJob& job) {
    const auto* frame = std::get_if<proto::VideoFrame>(&job);
    return frame && frame->header.key;
}

}  // namespace

bool DecodeQueue::late(Instant now) const {
    return !jobs_.empty() && elapsed(jobs_.front().since, now) >= longest_wait;
}

void DecodeQueue::flush() {
    jobs_.clear();
    ++generation_;
    reset_ = need_key_ = true;
}

bool DecodeQueue::admit(DecodeJob job, Instant now) {
    const bool full = jobs_.size() >= most_jobs || late(now);
    if (full) flush();
    if (need_key_ && !is_key(job)) return true;
    need_key_ = false;
    jobs_.push_back({now, std::move(job)});
    return full;
}

DecodeQueue::Next DecodeQueue::take(Instant now) {
    Next next;
    next.late = late(now);
    if (!jobs_.empty()) next.waited = elapsed(jobs_.front().since, now);
    if (next.late) flush();
    next.reset = std::exchange(reset_, false);
    if (jobs_.empty()) return next;
    next.job = std::move(jobs_.front().job);
    jobs_.pop_front();
    next.behind = jobs_.size();
    // Areas can't move in a picture that wasn't shown.
    const bool lacks_picture = skipped_ && std::holds_alternative<MovedAreas>(*next.job);
    next.outdated = (elapsed(shown_at_, now) < show_again || lacks_picture) &&
                    std::ranges::any_of(jobs_, [](const Waiting& other) { return other.job.index() == 0; });
    skipped_ = next.outdated;
    if (!next.outdated) shown_at_ = now;
    return next;
}

}  // namespace qz::picture
