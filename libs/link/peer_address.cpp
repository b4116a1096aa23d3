/*
 * Chooses where datagrams to the peer go and when a new source address may replace the confirmed
 * one. The first address heard is taken at once; while one is confirmed, opened() hands out a
 * token for another, and challenge_answered() moves there once that token comes back. Limits on
 * repeats, counts and bytes are checked before a token goes out. set_candidates() drops the
 * confirmed address and the open challenge but keeps marks and counts, so the limits outlast a new
 * list.
 */
#include "link/peer_address.h"

#include <algorithm>

#include "platform/random.h"

namespace qz::link {
namespace {

constexpr auto confirmation_holds = 30s;  // then datagrams go to all candidates again
constexpr std::size_t max_candidates = 16;

constexpr auto challenge_lasts = 1s;
constexpr auto challenge_repeats = 250ms;
constexpr int max_tries = 3;
constexpr std::size_t max_amplification = 3;  // bytes sent for each one received, so that nobody is flooded through us
constexpr auto mark_lasts = 5s;               // before the same address is challenged again
constexpr std::size_t max_marks = 8;
constexpr auto challenge_window = 60s;
constexpr std::size_t max_challenges = 8;  // in that window
constexpr auto move_window = 600s;
constexpr std::size_t max_moves = 4;  // in that window

// Needs the times in ascending order, as appending the current time gives: it stops at the first
// one that is young enough.
void forget_before(std::deque<Instant>& times, Instant limit) {
    while (!times.empty() && times.front() < limit) times.pop_front();
}

}  // namespace

void PeerAddress::set_candidates(std::vector<Endpoint> candidates) {
    // Each gets every datagram until the peer is heard: a long list would flood strangers through us.
    if (candidates.size() > max_candidates) candidates.resize(max_candidates);
    candidates_ = std::move(candidates);
    confirmed_.reset();
    challenge_.reset();
}

std::span<const Endpoint> PeerAddress::targets(Instant now) const {
    if (confirmed_ && now - confirmed_->time < confirmation_holds) {
        // answered() can confirm an address that is not a candidate; then nothing is found and all
        // candidates are used.
        const auto known = std::ranges::find(candidates_, confirmed_->address);
        if (known != candidates_.end()) return {known, 1};
    }
    return candidates_;
}

void PeerAddress::answered(const Endpoint& from, Instant now) {
    if (!confirmed_ || confirmed_->address == from) confirmed_ = {from, now};
}

// Only what proved to be the peer's becomes a target that it did not announce itself.
void PeerAddress::confirm(const Endpoint& address, Instant now) {
    confirmed_ = {address, now};
    if (std::ranges::find(candidates_, address) != candidates_.end()) return;
    if (candidates_.size() >= max_candidates) candidates_.erase(candidates_.begin());
    candidates_.push_back(address);
}

std::optional<std::uint64_t> PeerAddress::opened(const Endpoint& from, std::size_t length, std::size_t challenge_size,
                                                 Instant now) {
    // A confirmation older than 30 s still counts here: targets() spreads out again, yet another
    // address needs a challenge.
    if (!confirmed_ || confirmed_->address == from) {
        confirm(from, now);
        return std::nullopt;
    }
    if (challenge_ && now - challenge_->started >= challenge_lasts) {
        mark(challenge_->address, now);
        challenge_.reset();
    }
    if (challenge_ && challenge_->address == from) {
        challenge_->received += length;
        if (challenge_->tries >= max_tries || now - challenge_->last_sent < challenge_repeats) return std::nullopt;
    } else {
        forget_before(challenges_, now - challenge_window);
        if (challenges_.size() >= max_challenges) return std::nullopt;
        if (std::ranges::any_of(marks_, [&](auto& m) { return m.address == from && now - m.time < mark_lasts; }))
            return std::nullopt;
        const auto token = platform::random_bytes<8>();
        if (!token) return std::nullopt;
        challenges_.push_back(now);
        // Marked at the start too, since a newcomer may replace this challenge before it runs out.
        mark(from, now);
        challenge_ = {from, load_le<std::uint64_t>(token->data()), now, now, length, 0, 0};
    }
    // With a challenge of 50 bytes, 17 received allow 51 and pass; 16 allow 48, so the challenge
    // stays open unsent until more comes.
    if (challenge_->received * max_amplification < challenge_->sent + challenge_size) return std::nullopt;
    challenge_->sent += challenge_size;
    challenge_->last_sent = now;
    ++challenge_->tries;
    return challenge_->token;
}

void PeerAddress::challenge_answered(const Endpoint& from, std::uint64_t token, Instant now) {
    if (!challenge_ || challenge_->address != from || challenge_->token != token) return;
    // The token is used up even when the limit on moves then refuses the address.
    challenge_.reset();
    forget_before(moves_, now - move_window);
    if (moves_.size() >= max_moves) return;
    moves_.push_back(now);
    confirm(from, now);
}

void PeerAddress::mark(const Endpoint& address, Instant now) {
    const auto known = std::ranges::find(marks_, address, &Mark::address);
    if (known != marks_.end()) {
        known->time = now;
        return;
    }
    // A renewed mark keeps its place, so the one dropped is the first added, not necessarily the
    // least recent.
    if (marks_.size() >= max_marks) marks_.pop_front();
    marks_.push_back({address, now});
}

}  // namespace qz::link
