// One session with one peer: its path, what the peer may do, and the state of everything that goes on in it.
//
// On the host side this PC is supported and the peer watches it (incoming seats); on the viewer side this PC watches
// the peer (outgoing seats). Seats belong to the loop thread. What runs in a session has a member of its own here, so
// that each handler sees only what it may touch.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/secret.h"
#include "host/sessions/chat_box.h"
#include "link/path.h"
#include "proto/clipboard.h"
#include "proto/host_facts.h"
#include "proto/input.h"
#include "proto/video.h"
#include "tunnel/tunnels.h"
#include "video/feedback.h"
#include "video/frame_pipe.h"

namespace qz::host {

// Who is let in, and what they may do.
struct Admission {
    std::uint32_t rights = 15;  // proto::policy::Right

    bool admitted = false;           // consent was given or the password accepted
    bool awaiting_password = false;  // host side: the access password is owed
    bool password_required = false;  // it was owed when the seat opened
    bool awaiting_consent = false;   // host side: the person here has not answered yet
    bool factor_asked = false;       // the second factor is owed
    bool factor_sent = false;        // viewer side
    bool closing = false;            // refused or ended: the seat goes at the next upkeep
    bool peer_restricted = false;    // this session only hands over files
    std::optional<Instant> consent_asked_at;

    std::string requester;     // "id:" and a number, or "lan:" and an address
    std::string request_text;  // shown to the person who is asked
    std::optional<std::uint8_t> requested_mode;  // viewer side: screen to ask for once it is live

    // Viewer side: the access password that waits to be sent on this session.
    std::optional<SecretText> pending_access;
    bool access_bound = false;  // one was given
    bool access_sent = false;

    std::optional<Key32> resume_key;  // presented by the peer
};

// The peer's picture on the viewer side, and ours on the host side.
struct Video {
    auto_quality::Feedback quality{Clock::now()};
    proto::VideoAssembly assembly;
    proto::AuLossObserver losses;
    std::optional<picture::FramePipe> pipe;  // from the first picture on

    std::optional<std::uint8_t> pinned_screen;  // host side: watches this screen by itself
    std::vector<proto::MonitorCard> peer_monitors;

    // What the viewer takes.
    bool takes_moves = false, takes_chroma444 = false, takes_move_sizes = false;
    std::uint64_t move_sizes_seen = 0;

    // Viewer side: key-frame requests since the path went live (0: it has not), and the last one.
    std::uint32_t live = 0;
    std::optional<Instant> live_since;
    std::uint64_t rx_mark = 0;
};

// The peer's pointer shape, piece by piece.
struct CursorParts {
    std::uint16_t serial = 0;
    std::vector<std::optional<Bytes>> pieces;
    std::size_t received = 0;
};

// Viewer side: pointer moves are sent at most every 16 ms; the newest one waits here.
struct HeldMove {
    std::optional<proto::InputEvent> event;
    std::optional<Instant> due, last_sent;
};

struct Seat {
    explicit Seat(std::string session, link::PathFollower path);
    Seat(const Seat&) = delete;
    ~Seat();  // cuts its tunnels and closes its action log

    bool open() const { return path.keyed(); }
    bool viewer() const { return path.is_initiator(); }
    bool usable() const { return open() && path.has_road(); }
    bool hosts() const { return open() && !viewer(); }         // an open session on the host side
    bool ready() const { return access.admitted && usable(); }  // sealed payloads are taken
    // Host side: the peer may receive pictures and sound.
    bool watched() const;

    // Who sees a text about this session: the person here while the peer works on this PC, else the specialist.
    bool serves_peer() const { return hosts() && path.has_road(); }

    const std::string session;
    const std::uint64_t serial;  // counts all seats of the process
    link::PathFollower path;
    std::optional<std::string> outgoing_to;  // the number or address that this PC dialled
    std::string specialist_name;             // announced to the peer; may be empty
    std::string peer_name;                   // the specialist's, as the peer gave it

    bool opened = false;  // the path has been up
    Instant opened_at = Clock::now();
    Instant last_activity = opened_at;
    std::string end_reason = "связь закрыта";

    Admission access;
    Video video;
    CursorParts cursor;
    HeldMove held_move;
    bool input_ok = false;  // the peer's input is applied
    bool input_locked = false, sound_wanted = false, idle_warned = false;
    ChatBox chat;
    std::optional<tunnel::Tunnels> tunnels;
};

// Input is applied on an open host seat that is let in with the right to control.
void refresh_input_ok(Seat& seat);

}  // namespace qz::host
