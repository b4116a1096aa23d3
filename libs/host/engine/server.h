// The link to the control server over all its changes: found, lost, found again, moved to a nearer node. Sessions go on
// meanwhile; the server hears of them again on the next link.
#pragma once
#include <deque>
#include <string>
#include <vector>

#include "host/engine/node_search.h"

namespace qz::host {

struct Host;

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
    int missed_beats = 0;
    std::vector<std::chrono::milliseconds> round_trips;  // the last 4

    std::deque<proto::wire::Consent> consents;  // that the server has not confirmed yet
    bool passing_consents = false;

    std::deque<proto::wire::InviteNote> invitations;  // of the server, for sessions to come

    std::optional<std::string> node_offer;  // the specialist's program is to hear of the new node
};

// Each does nothing while such an attempt is under way.
void connect_server(Host& host);
void search_node(Host& host, std::optional<std::string> name = {});

// Looks for a new link or a better node when that is due. For a clock of 500 ms; `passes` counts its ticks.
void look_after_server(Host& host, unsigned passes);

// Tells the specialist's program, once there is one, that the host moved to another control node.
void offer_node(Host& host);

// What the person here answered to a request. When this link fails the server gets it on the next one.
void tell_consent(Host& host, std::string session, bool allow);

// Tells the server which sessions have lost their path, so that it leads them to a new one. For every such tick.
void report_lost_paths(Host& host);

}  // namespace qz::host
