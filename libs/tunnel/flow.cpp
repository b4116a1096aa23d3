#include "tunnel/flow.h"

#include <algorithm>
#include <utility>

namespace qz::tunnel {
namespace {

constexpr std::uint64_t overtaken = 3;  // by so many later ones: it got lost
constexpr Clock::duration least_patience = 60ms, most_patience = 1s;
constexpr int starved_rounds = 5, calm_rounds = 4;
constexpr std::size_t most_told = 32;  // rows of numbers

}  // namespace

std::uint64_t Flow::sent(const Piece& piece, Instant now) {
    sent_.push_back({piece, now, ++under_way_});
    return first_ + sent_.size() - 1;
}

void Flow::arrived(const std::vector<proto::tunnel::Numbers>& numbers, Instant now) {
    const auto next = first_ + sent_.size();
    std::optional<std::uint64_t> newest;
    std::size_t fresh = 0;
    for (const auto& row : numbers)
        for (auto number = std::max(row.first, first_); number <= row.last && number < next; ++number) {
            auto& sent = sent_[number - first_];
            if (std::exchange(sent.settled, true)) continue;
            --under_way_;
            ++fresh;
            newest = std::max(newest.value_or(0), number);
        }
    if (!newest) return;
    const auto& latest = sent_[*newest - first_];
    last_ = elapsed(latest.at, now);
    shortest_ = std::min(shortest_.value_or(last_), last_);
    if (last_ < round_.best) round_.best = last_, round_.together = latest.together;
    round_.arrived += fresh;
    in_vain_ = 0;
    for (auto number = first_; number + overtaken <= *newest; ++number) lose(sent_[number - first_]);
    const bool used = double(latest.together) >= window_.size / 2;
    if (window_.starting && used && last_ < *shortest_ + window_.wait_allowed / 2)
        window_.size = std::min(window_.size + double(fresh), window_.most);
    if (*newest >= round_.end) adapt();
    forget_settled();
}

// Once in a round trip: as much as keeps the wait on the road at what is allowed.
void Flow::adapt() {
    const auto& [end, best, together, arrived, lost] = round_;
    const auto wait = best - *shortest_;
    const bool crowded = lost > 3 && lost * 12 > arrived;  // single losses say nothing about the road's width
    window_.adapt(best, together, *shortest_, crowded);
    // Less under way makes it no shorter: the road has become longer.
    starved_ = wait > window_.wait_allowed * 2 ? starved_ + 1 : 0;
    if (starved_ == starved_rounds) shortest_ = best;
    // ... or wider: nobody waits, though all that may leave does.
    calm_ = wait < window_.wait_allowed / 4 && double(together) >= window_.size / 2 && !crowded ? calm_ + 1 : 0;
    if (starved_ == starved_rounds || calm_ == calm_rounds) window_.starting = true;
    round_ = {.end = first_ + sent_.size()};
}

void Flow::tick(bool road_loses, Instant now) {
    const Clock::duration usual = std::max<Clock::duration>(last_ * 2 + 20ms, least_patience);
    const auto patience =
        road_loses ? std::min<Clock::duration>(usual * (1 << std::min(in_vain_, 4)), most_patience) : most_patience;
    if (!under_way_) return;
    for (auto& sent : sent_) {
        if (elapsed(sent.at, now) < patience) break;
        lose(sent);
    }
    forget_settled();
    if (under_way_) return;
    // None of them was answered: the road may have been away, and be another one now.
    window_.size = first_window;
    window_.starting = true;
    shortest_.reset();
    ++in_vain_;
}

void Flow::lose(Sent& sent) {
    if (std::exchange(sent.settled, true)) return;
    --under_way_;
    ++round_.lost;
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
