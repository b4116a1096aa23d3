/*
 * Numbers the pieces that leave, settles each one as arrived or lost, and tells the window, which
 * limits how many may be on their way. arrived() judges by the numbers that the other end reports,
 * tick() by time alone, and what is lost waits in lost_ until next_lost() hands it out. Arrivals
 * builds such rows of numbers from single ones.
 */
#include "tunnel/flow.h"

#include <algorithm>
#include <utility>

namespace qz::tunnel {
namespace {

constexpr std::uint64_t overtaken = 3;  // by so many later ones: it got lost
constexpr Clock::duration least_patience = 60ms, most_patience = 1s;
constexpr std::size_t most_told = 32;  // rows of numbers

}  // namespace

std::uint64_t Flow::sent(const Piece& piece, Instant now) {
    sent_.push_back({piece, now, ++under_way_});
    return first_ + sent_.size() - 1;
}

void Flow::arrived(const std::vector<proto::tunnel::Numbers>& numbers, Instant now) {
    // sent_[0] has the number first_: with first_ at 5 and three entries only 5 to 7 count, and
    // whatever else a row claims is passed over.
    const auto next = first_ + sent_.size();
    std::optional<std::uint64_t> newest;
    std::size_t fresh = 0;
    for (const auto& row : numbers)
        for (auto number = std::max(row.first, first_); number <= row.last && number < next; ++number) {
            auto& sent = sent_[number - first_];
            // Reported before or given up already: under_way_ must not go down twice for one
            // piece.
            if (std::exchange(sent.settled, true)) continue;
            --under_way_;
            ++fresh;
            newest = std::max(newest.value_or(0), number);
        }
    if (!newest) return;
    const auto& latest = sent_[*newest - first_];
    heard_ = now;
    // With 10 as the newest, whatever is open up to 7 is lost, while 8 and 9 may still come.
    for (auto number = first_; number + overtaken <= *newest; ++number) lose(sent_[number - first_]);
    // Only after lose(), which must still see that the road was silent and spare the window.
    in_vain_ = 0;
    scouts_ = 0;
    window_.arrived(fresh);
    window_.measured(latest.at, latest.together, now);
    forget_settled();
}

void Flow::tick(bool road_loses, Instant now) {
    // A last() of 50 ms gives 120 ms. On a road that loses, each vain round doubles it: 240, 480,
    // 960 ms, then the limit of 1 s.
    const Clock::duration usual = std::max<Clock::duration>(window_.last() * 2 + 20ms, least_patience);
    const auto patience =
        road_loses ? std::min<Clock::duration>(usual * (1 << std::min(in_vain_, 4)), most_patience) : most_patience;
    // As long as others arrive it may still wait on a slow road.
    if (!under_way_ || elapsed(heard_, now) < patience) return;
    if (in_vain_) ++scouts_;
    for (auto& sent : sent_) {
        // After a pause heard_ is old even for pieces that have just left, so their own age counts
        // too. They lie in the order of leaving, so the first young one ends the search.
        if (elapsed(sent.at, now) < patience) break;
        lose(sent);
    }
    forget_settled();
    if (under_way_) return;
    // None of them was answered: the road may have been away, and be another one now.
    window_.begin_anew();
    ++in_vain_;
    scouts_ = 0;
}

void Flow::lose(Sent& sent) {
    if (std::exchange(sent.settled, true)) return;
    --under_way_;
    if (!in_vain_) window_.lost(1);  // what a silent road takes says nothing about its width
    lost_.push_back(sent.piece);
}

void Flow::forget_settled() {
    for (; !sent_.empty() && sent_.front().settled; ++first_) sent_.pop_front();
}

std::optional<Flow::Piece> Flow::next_lost() {
    if (lost_.empty()) return std::nullopt;
    const auto piece = lost_.front();
    lost_.pop_front();
    return piece;
}

// Rows stay apart by at least one missing number. With 10-12 and 5-7, an 8 makes the second 5-8; a
// 9 then stretches the first to 9-12, and both join to 5-12.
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

}  // namespace qz::tunnel
