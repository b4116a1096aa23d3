// One session with one peer: its path, what the peer may do, and the state of everything that goes on in it.
//
// On the host side this PC is supported and the peer watches it (incoming seats); on the viewer side this PC watches
// the peer (outgoing seats). Seats belong to the loop thread. Its handlers get the whole Host and the whole Seat; what
// is one subject stands together in a member of its own.
#pragma once
#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/secret.h"
#include "base/share.h"
#include "channel/service/program.h"
#include "desk/feed.h"
#include "host/seats/action_log.h"
#include "host/seats/chat_box.h"
#include "host/seats/seat_files.h"
#include "host/seats/sound_in.h"
#include "lan/session.h"
#include "link/path.h"
#include "proto/host_facts.h"
#include "proto/input.h"
#include "proto/policy.h"
#include "proto/video.h"
#include "screen/input.h"
#include "state/access_password.h"
#include "state/policies.h"
#include "terminal/printout.h"
#include "transfer/clipboard/sync.h"
#include "tunnel/tunnels.h"
#include "video/feedback.h"
#include "video/frame_pipe.h"

namespace qz::host {

struct Host;

inline constexpr auto click_lasts = 1s;  // until the program that it was meant for has told us of it
inline constexpr auto hands_rest = 15s;  // of a specialist who only looks for a while
inline constexpr auto key_within = 10s;  // from the server's word that the two ends shall agree on the session's key

// Host side: how far the peer has got, and what he may do.
struct Guest {
    enum Stage : std::uint8_t { owes_password, owes_code, asks_person, inside } stage = owes_password;

    bool to_password = false;  // this PC had a password when he called; else the server waits for the person's answer
    bool by_password = false;  // he came in by the password, or by the key of a session that did
    bool judged = false;       // his password or code is being compared
    bool known = false;        // he was let in before, as his number says, or his device's key once that is there
    bool restricted = false;   // this session only hands over files

    std::uint32_t rights = 15;  // proto::policy::Right
    // Works them out anew, from the owner's settings in this folder and from what the person gave him.
    std::function<std::uint32_t(const platform::Path&)> allowed = access_profile;
    Instant only_looks_until{};  // his mouse and keyboard rest

    std::string requester;                 // "id:" and a number, or an address of the local network
    std::string specialist;                // his number; he may have none
    std::shared_ptr<PasswordGuard> guard;  // against guessing

    std::string question;  // that the person here reads
    Instant asked_at;      // when it was put to the person

    std::optional<Key32> link_key;   // given to him (sessions/linked_keys.h)
    std::optional<Key32> shown_key;  // by him, and not looked at yet

    std::uint32_t rights_in_use() const {
        using namespace proto::policy;
        return restricted ? (rights & (files | no_files_in)) | no_files_out | no_sound : rights;
    }
};

// Viewer side: what the other PC wants of the specialist, as far as it says, and what he has given it.
struct Visit {
    enum Stage : std::uint8_t { called, asks_person, wants_password, wants_code, inside } stage = called;

    bool by_password = false;            // it wants one, or did
    std::optional<SecretText> password;  // that waits to be sent
    bool typed = false;                  // by the specialist, when this peer's key was there already
    bool sent = false;

    std::optional<Key32> link_key;  // given by the peer, and not kept yet (sessions/linked_keys.h)
    bool key_shown = false;
    bool key_missed = false;  // there was none to show
    bool pressed = false;     // the specialist has used a key or button there
    bool another_pc = false;  // another device answered to this number or address before
};

// Host side: how this PC's picture goes to the peer.
struct VideoOut {
    DesktopFeed::Choice feed;
    // The number of the last picture that went to the peer, from this feed and over this road. Only the next one may
    // follow without being a key frame.
    std::optional<std::uint32_t> last_picture;
    std::optional<Instant> misplaced_since;  // since when the peer belongs to another feed
    bool asleep = false;                     // it answers nothing, while others of its feed do
    bool takes_chroma444 = false, takes_window_frame = false, takes_tall = false;
    std::uint32_t picture_ms = 0;         // that the peer needs for each; 0: it keeps up
    std::uint64_t window_frame_seen = 0;  // last change of the window frame that it was told
    std::optional<Instant> behind_since;  // since when it can't take the next picture yet
    std::optional<Instant> last_loss;     // after which the peer needed a key frame
    Share key_frames;                     // that others got on its account

    // It is too slow for the feed that it shares with others, and leaves that soon.
    bool misplaced() const { return misplaced_since && !feed.slow; }
    // The other viewers of its feed don't wait for it, and get no key frames that it alone needs.
    bool left_behind() const { return misplaced() || asleep; }
};

// Viewer side: the peer's picture.
struct VideoIn {
    proto::VideoAssembly assembly;
    proto::AuLossObserver losses;
    std::optional<picture::FramePipe> pipe;  // once he is let in
    struct Wanted {
        std::atomic<bool> bgra = false, nv12 = false;
    };
    std::shared_ptr<Wanted> wanted = std::make_shared<Wanted>();  // the decode thread looks here
    std::uint64_t frames = 0;                                     // complete ones

    std::uint8_t first_requests = 0;            // key frames asked for since the path went live
    bool first_missed = false;                  // none came, as the specialist knows
    std::optional<Instant> last_key_request;    // for one a second at most
    std::uint32_t picture_ms = 0;               // that a picture takes here, as the peer was told
    std::optional<std::uint8_t> wanted_screen;  // screen to ask for once the peer names it
    std::optional<std::uint8_t> pinned_screen;  // the last one that was asked for

    // The peer's pointer shapes, piece by piece: the newest, and the one before, of which a piece may still come.
    struct CursorShape {
        std::uint16_t shape;
        std::vector<std::optional<Bytes>> pieces;
        std::size_t received = 0;
    };
    std::vector<CursorShape> cursors;

    std::vector<proto::MonitorCard> monitors;

    // For the timings
    std::optional<Instant> last_packet;
    std::optional<std::chrono::milliseconds> last_age;  // of a frame when it was complete
};

// Viewer side: pointer moves are sent at most every 16 ms; the newest one waits here.
struct HeldMove {
    std::optional<proto::InputEvent> event;
    std::optional<Instant> last_sent;
};

// Viewer side: what the specialist holds down at the peer's PC, and has switched off there.
struct Grip {
    input::Held held;
    bool screen = false, input = false;
};

struct Seat {
    Seat(Host& host, std::string session, link::PathFollower path);
    Seat(const Seat&) = delete;
    // Cuts its tunnels, lets go of what the peer held down, closes the action log, saves the chat.
    ~Seat();

    bool open() const { return path.keyed(); }
    bool viewer() const { return path.is_initiator(); }
    bool usable() const { return open() && path.live(); }
    bool reachable() const { return usable() && !path.lost(); }
    bool hosts() const { return open() && !viewer(); }  // an open session on the host side
    // Host side, in the local network: nothing shows yet that the peer has heard our answer. He may have forged his
    // address.
    bool unheard() const { return lan && !viewer() && !opened; }
    bool views() const { return usable() && viewer(); }                    // one on the viewer side, with a road
    bool let_in() const { return !over && guest.stage == Guest::inside; }  // host side: the guest is inside
    // The session has begun, and isn't over. Only the host side knows who is let in: on the viewer side it begins with
    // the first road, and outside() tells what the other PC still wants.
    bool under_way() const { return viewer() ? opened && !over : let_in(); }
    // Viewer side: the specialist isn't in yet. The peer takes nothing from him but his password or code.
    bool outside() const {
        return viewer() && (visit.stage == Visit::wants_password || visit.stage == Visit::wants_code);
    }
    bool ready() const { return under_way() && usable() && !outside(); }  // both ends may share things
    // Viewer side: whether that PC may get what the specialist copies, which may be the very password that he is asked
    // for. One that wants a password, or isn't the one that he knows, gets it only after he has sent the password,
    // shown his key or pressed something there. That he is let in proves nothing: any PC can say so.
    bool meant() const;
    bool may_watch() const;                                   // host side: the peer may see this PC
    bool watched() const { return may_watch() && usable(); }  // host side: pictures go to the peer
    bool only_looks() const;                                  // host side: the peer's mouse and keyboard rest a while
    bool controls() const;                                    // host side: the peer's mouse and keyboard work here
    // A text about this session is for the person here, on whose PC the peer works; else it is for the specialist.
    bool serves_peer() const { return hosts() && usable(); }
    bool clipboard_ready() const;
    bool silent() const;  // nothing has come for so long that the peer may be gone
    bool away() const;    // there is no road, or nothing has come for so long that files and output should wait
    // It had a road, and its peer may never come back: it stays only as long as nobody else needs its place.
    bool gone() const { return opened && !reachable(); }
    // Host side: the peer is heard again after a silence. What comes now he may have said long ago, on a dead line.
    bool catches_up() const;
    std::optional<proto::PublicKey> device() const;         // the key of the peer's device, once it has proved that
    std::optional<proto::PublicKey> proven_device() const;  // the same, once it is sure that nobody sits between
    // Host side: the same specialist has `other` open as well, such as in another window, and worked there last.
    bool is_left_for(const Seat& other) const;

    void end(std::string_view why = {});               // at the next upkeep; nothing counts any more that the peer says
    void note_heard();                                 // something came from the peer
    void note_activity();                              // the person at the other end did something
    void apply_input(const proto::InputEvent& event);  // does here what the peer's hands do
    void release_input();                              // lets go of what the peer holds down here
    // What the peer has just sent takes so much of this PC: whoever floods it is heard later, and nobody else.
    void charge(Clock::duration price) { heard_later = share.take(price); }

    About about() const { return {session, user}; }
    // What the programs call it: whom it was opened to, else the peer's name, else the session.
    std::string_view label() const;
    std::string quoted_name() const;  // the peer's; empty when he gave none
    std::string short_key() const;    // of the session, for the log

    const std::string session;
    const std::uint64_t serial;  // counts all seats of the process
    link::PathFollower path;
    std::optional<lan::LanSeat> lan;           // a session of the local network, which no server knows of
    std::optional<std::string> outgoing_to;    // the number or address that this PC dialled
    std::optional<std::uint32_t> user;         // viewer side: whose session it is, of the users of this PC
    std::optional<proto::PublicKey> was_with;  // viewer side, a session that comes back: the device that it was with
    std::string specialist_name;               // announced to the peer; may be empty
    std::string peer_name;                     // the specialist's, as the peer gave it

    bool opened = false;  // the path has been up
    bool over = false;    // by end()
    const Instant opened_at = Clock::now();
    Instant last_heard = opened_at, last_activity = opened_at;
    bool watched_then = false;                 // host side: the peer could watch when it was last heard
    std::optional<Instant> heard_again;        // host side: when a silence of the peer ended
    std::uint64_t last_probe_then = 0;         // the last question that had gone to the peer by then
    Instant key_due = opened_at + key_within;  // viewer side: without it the call is over then
    bool idle_warned = false;
    bool device_kept = false;         // the peer's device is known the next time (sessions/linked_keys.h)
    bool code_announced = false;      // to the programs of this PC
    bool loss_reported = false;       // to the server: the path is lost
    std::optional<Instant> stranded;  // since when there is no road
    std::optional<Instant> greeted;   // when the programs last heard that the peer's control channel is open
    std::string end_reason = "связь закрыта";
    struct Wake {
        ByteArray<6> address;
        Instant noted;
    };
    std::optional<Wake> wake;  // viewer side: how to wake that PC

    Guest guest;
    Visit visit;
    std::optional<Bytes> early_message;         // from the server, sealed with a key that was not agreed yet
    auto_quality::Feedback quality{opened_at};  // of the video that goes over this session, either way
    VideoOut video_out;
    VideoIn video_in;
    bool sound_wanted = false, sorts_sound = false;  // host side
    SoundIn sound_in;                                // viewer side

    input::Held held;                                   // what the peer holds down here
    std::map<std::uint32_t, std::uint64_t> last_input;  // by key or button: the counter of its newest message
    bool input_locked = false;                          // the peer wants the person's own input blocked
    bool input_taken_back = false;                      // the person ended that: it doesn't come again in this session
    bool screen_dark = false;                           // the peer wants the person's screens black
    bool collects_diagnostics = false;                  // for the peer; one card at a time
    bool recorded = false;                              // host side: the peer says that it records what it sees
    HeldMove held_move;
    Grip grip;

    clip::Exchange clipboard;
    bool clipboard_refused = false;  // the peer was told that its copies don't come here
    bool input_refused = false;      // the peer was told that its mouse and keyboard don't work here

    ChatBox chat;
    terminal::Session terminal;              // host side
    terminal::Printout printout;             // of commands there; viewer side
    std::optional<tunnel::Tunnels> tunnels;  // from the first one on
    std::optional<ActionLog> action_log;
    bool action_log_failed = false;

    Bytes received;  // the packet in hand, opened; its memory is used again
    Share share;
    Clock::duration heard_later{};  // before the next one is read

    SeatFiles files;  // uses what stands above

private:
    Host& host_;
};

}  // namespace qz::host
