// What LAN mode has for the host: requests of other PCs, and how this PC's own dials go.
#pragma once
#include <optional>
#include <string>
#include <variant>

#include "lan/addresses.h"
#include "lan/messages.h"

namespace qz::lan {

// A message that the listener let through. Names in it are fit to be shown.
template <class Message>
struct From {
    Endpoint from;
    Message message;
    Address own = {};  // of this PC, to which it was sent: the answer leaves from there
};

struct DialPending {  // the person there is being asked
    std::string session_id;
};
struct DialAnswered {
    Endpoint to;         // the other PC's LAN port
    UdpSocket socket;    // the session goes on over it
    PublicKey peer_key;  // the peer's device key
    RevealAnswer answer;
};
struct DialFailed {
    std::string session_id;
    std::string reason;
};

using LanEvent = std::variant<From<OneStepRequest>, From<CommitRequest>, From<Reveal>, DialPending, DialAnswered,
                              DialFailed, From<CheckCode>>;

// Copies share one queue. It holds 64 events; what comes on top is dropped, and logged now and then.
class LanEvents {
public:
    explicit LanEvents(Loop& loop);
    void post(LanEvent event) const;
    // The next event, in order; nothing when the task is cancelled.
    Task<std::optional<LanEvent>> next() const { return queue_.pop(); }

private:
    struct Overflow {
        std::uint64_t dropped = 0;
        std::optional<Instant> logged;
    };
    mutable Inbox<LanEvent> queue_;
    std::shared_ptr<Overflow> overflow_ = std::make_shared<Overflow>();
};

}  // namespace qz::lan
