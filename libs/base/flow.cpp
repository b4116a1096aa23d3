#include "base/flow.h"

#include <algorithm>
#include <utility>

namespace qz {
namespace {

constexpr std::uint64_t overtaken = 3;  // by so many later ones: it got lost
constexpr Clock::duration least_patience = 60ms, most_patience = 1s;
constexpr std::size_t most_told = 32;  // rows of numbers

}  // namespace

std::uint64_t Flow::sent(const Piece& piece, Instant now, bool again) {
    sent_.push_back({piece, now, ++under_way_ - unnamed_, again});
    scout_ = false;
    return first_ + sent_.size() - 1;
}

void Flow::arrived(const std::vector<Numbers>& numbers, Instant now, bool fill_gap) {
    const auto next = first_ + sent_.size();
    std::uint64_t newest = 0, newest_first = 0;  // of all, and of those that left for the first time
    std::uint64_t first_named = 0;
    std::size_t fresh = 0;
    bool sure = true;  // that it was these sendings, and not earlier ones
    for (const auto& row : numbers)
        for (auto number = std::max(row.first, first_); number <= row.last && number < next; ++number) {
            auto& sent = sent_[number - first_];
            if (std::exchange(sent.settled, true)) continue;
            --under_way_;
            ++fresh;
            if (!sent.again) newest_first = std::max(newest_first, number);
            newest = std::max(newest, number);
            if (!first_named) first_named = number;
            sure = sure && !(sent.again && now < sure_from_);
        }
    if (!fresh) return;
    heard_ = now;
    if (fill_gap && unnamed_) newest = first_named;
    unnamed_ -= std::min(fresh, unnamed_);
    window_.arrived(fresh);
    for (auto number = first_; number + overtaken <= newest_first; ++number) lose(sent_[number - first_]);
    if (sure) {
        const auto& latest = sent_[newest - first_];
        in_vain_ = 0;
        scout_ = false;
        window_.measured(fresh, latest.at, latest.together, now);
    }
    forget_settled();
}

void Flow::arrived_unnamed() { unnamed_ = std::min(unnamed_ + 1, under_way_); }

void Flow::missing(std::uint64_t number, Instant now) {
    const auto patience = std::min(window_.last() * 5 / 4, most_patience);  // an answer would be here
    const auto overdue = [&](const Sent& sent) { return !sent.settled && elapsed(sent.at, now) >= patience; };
    if (now < sure_from_ || unnamed_ < overtaken || number < first_ || !overdue(sent_[number - first_])) return;
    lose(sent_[number - first_]);
    // With it as many as are overdue and not among those that came. Which ones is a guess: the oldest.
    auto late = std::size_t(std::ranges::count_if(sent_, overdue));
    for (auto& sent : sent_)
        if (late > unnamed_ && overdue(sent)) lose(sent), --late;
    forget_settled();
}

void Flow::tick(bool road_loses, Instant now) {
    const Clock::duration usual = std::max<Clock::duration>(window_.last() * 3 / 2 + 20ms, least_patience);
    const auto patience =
        road_loses ? std::min<Clock::duration>(usual * (1 << std::min(in_vain_, 4)), most_patience) : most_patience;
    // As long as others arrive it may still wait on a slow road.
    if (!under_way_ || elapsed(heard_, now) < patience) return;
    scout_ = in_vain_ > 0;
    for (auto& sent : sent_) {
        if (elapsed(sent.at, now) < patience) break;
        lose(sent, true);
    }
    sure_from_ = now - patience + most_patience;
    forget_settled();
    if (under_way_) return;
    // None of them was answered: the road may have been away, and be another one now.
    window_.begin_anew();
    ++in_vain_;
}

void Flow::lose(Sent& sent, bool in_silence) {
    if (std::exchange(sent.settled, true)) return;
    --under_way_;
    if (!in_silence && !in_vain_) window_.lost(1);  // what a silent road takes says nothing about its width
    lost_.insert(sent.piece);
}

void Flow::forget_settled() {
    for (; !sent_.empty() && sent_.front().settled; ++first_) sent_.pop_front();
    unnamed_ = std::min(unnamed_, under_way_);
}

std::optional<Flow::Piece> Flow::next_lost() {
    if (lost_.empty()) return std::nullopt;
    return lost_.extract(lost_.begin()).value();
}

void Arrivals::note(std::uint64_t number) {
    auto row = std::ranges::find_if(numbers_, [&](const auto& each) { return each.first <= number + 1; });
    if (row != numbers_.end() && number <= row->last) {
        row->first = std::min(row->first, number);
    } else if (row != numbers_.end() && number == row->last + 1) {
        row->last = number;
    } else {
        row = numbers_.insert(row, {number, number});
    }
    if (const auto older = std::next(row); older != numbers_.end() && older->last + 1 == row->first) {
        row->first = older->first;
        numbers_.erase(older);
    }
    if (numbers_.size() > most_told) numbers_.pop_back();
}

}  // namespace qz
