// Where the peer's datagrams come from, and where ours go. The peer may move to a new address (another network, a
// router that forgets): it is followed there once it has answered a challenge from it.
#pragma once
#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "base/clock.h"
#include "link/datagram_socket.h"

namespace qz::link {

class PeerAddress {
public:
    // The peer's addresses as it announced them; its confirmed one is forgotten.
    void set_candidates(std::vector<Endpoint> candidates);
    const std::vector<Endpoint>& candidates() const { return candidates_; }

    // Where a datagram goes now: to the confirmed address, else to all candidates.
    std::span<const Endpoint> targets(Instant now) const;

    // A probe was answered from there.
    void answered(const Endpoint& from, Instant now);
    // A sealed datagram of `length` bytes came from there and was opened. When the peer may have moved, this gives the
    // token of a challenge to send there now; the challenge will have `challenge_size` bytes.
    std::optional<std::uint64_t> opened(const Endpoint& from, std::size_t length, std::size_t challenge_size,
                                        Instant now);
    void challenge_answered(const Endpoint& from, std::uint64_t token, Instant now);

private:
    struct Challenge {
        Endpoint address;
        std::uint64_t token;
        Instant started, last_sent;
        std::size_t received, sent;  // bytes
        int tries;
    };
    struct Mark {
        Endpoint address;
        Instant time;
    };
    void mark(const Endpoint& address, Instant now);
    void confirm(const Endpoint& address, Instant now);

    std::vector<Endpoint> candidates_;
    std::optional<Mark> confirmed_;
    std::optional<Challenge> challenge_;
    std::deque<Mark> marks_;  // addresses challenged lately
    std::deque<Instant> challenges_, moves_;
};

}  // namespace qz::link
