// A session that two PCs of one network have agreed on. The host makes a seat of it.
#pragma once
#include <memory>
#include <string>

#include "lan/agreement.h"
#include "lan/events.h"
#include "link/path.h"
#include "state/access_password.h"

namespace qz::lan {

// What the seat of a LAN session keeps about the peer.
struct LanSeat {
    Endpoint peer;       // its LAN port, or the port that it asked from
    Address own = {};    // incoming sessions: which address of this PC it asked
    PublicKey peer_key;  // its device key
    std::uint32_t code;  // six digits; both people see them
    bool code_confirmed = false;
    std::shared_ptr<PasswordGuard> guard;  // incoming sessions: against guessing the password
    Bytes answer;                          // incoming sessions: sent again when the request is repeated
    Instant last_keep_alive = Clock::now();
};

struct LanSession {
    std::string session_id;
    std::string label;  // the peer's name, else its address
    link::PathFollower path;
    LanSeat seat;
};

}  // namespace qz::lan
