// How the link to the control server is kept up.
#pragma once
#include <deque>
#include <string>
#include <vector>

#include "host/seats/node_search.h"
#include "state/access_password.h"

namespace qz::host {

struct ServerState {
    explicit ServerState(NodeSearch search) : search(std::move(search)) {}

    NodeSearch search;
    bool connecting = false;  // an attempt that starts from the configured address is under way
    bool searching = false;   // one for a better node is
    std::string failure;      // why the last attempt gave no link
    bool resuming = false;    // the server is asked for a session that is to come back

    unsigned link = 0;             // number of the present link; news of earlier ones don't count
    unsigned pushes_waiting = 0;   // taken from it, and not handled yet
    Instant heard = Clock::now();  // last sign of life
    bool measuring = false;        // how this PC is doing, for the server

    std::deque<proto::wire::Consent> consents;  // that the server has not confirmed yet
    bool passing_consents = false;

    PasswordGuards guards;  // against guessing the access password over it, by the number of the PC that asks

    std::deque<proto::wire::InviteNote> invitations;  // of the server, for sessions to come

    std::optional<std::string> node_offer;   // the specialist's program is to hear of the new node
    std::optional<std::string> wanted_node;  // that the specialist chose; the next search is for it
};

}  // namespace qz::host
