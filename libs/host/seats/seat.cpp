#include "host/seats/seat.h"

#include "base/text.h"
#include "host/host.h"
#include "terminal/command.h"

namespace qz::host {

namespace {

// A peer is heard every few seconds.
constexpr auto longest_silence = 10s, long_silence = 5s;
constexpr auto catching_up = 1s;  // until all has come that waited for a dead line

std::uint64_t next_serial() {
    static std::uint64_t last = 0;
    return ++last;
}

}  // namespace

Seat::Seat(Host& host, std::string session, link::PathFollower path)
    : session(std::move(session)),
      serial(next_serial()),
      path(std::move(path)),
      terminal(qz::terminal::start_command),
      files(host, *this),
      host_(host) {
    host.begun.raise();
}

Seat::~Seat() {
    release_input();
    tunnels.reset();
    files.end();
    alog(*this, "Завершён: {}", end_reason);
    chat_end(host_, *this);
}

bool Seat::may_watch() const {
    return hosts() && let_in() && !guest.restricted && (guest.rights & proto::policy::view);
}

bool Seat::meant() const {
    return !viewer() || visit.sent || visit.key_shown || visit.pressed || !(visit.by_password || visit.another_pc);
}

bool Seat::clipboard_ready() const {
    return ready() && meant() && !guest.restricted && (guest.rights & proto::policy::clipboard);
}

bool Seat::silent() const { return elapsed(last_heard) >= longest_silence; }
bool Seat::away() const { return !reachable() || elapsed(last_heard) >= long_silence; }

bool Seat::catches_up() const { return heard_again && elapsed(*heard_again) < catching_up; }

void Seat::note_heard() {
    const auto silence = elapsed(std::exchange(last_heard, Clock::now()));
    const bool watched = std::exchange(watched_then, may_watch());  // others may have nothing to say for long
    if (silence < long_silence || !watched) return;
    heard_again = last_heard;
    last_probe_then = quality.last_probe();
}

std::optional<proto::PublicKey> Seat::device() const {
    if (lan) return lan->peer_key;
    return path.proof() ? std::optional(path.proof()->device) : std::nullopt;
}

std::optional<proto::PublicKey> Seat::proven_device() const {
    const bool proven = lan ? lan->code_confirmed : path.proof() && !path.proof()->code.empty();
    return proven ? device() : std::nullopt;
}

bool Seat::is_left_for(const Seat& other) const {
    return device() && device() == other.device() && peer_name == other.peer_name &&
           std::pair(last_activity, serial) < std::pair(other.last_activity, other.serial);
}

bool Seat::only_looks() const { return Clock::now() < std::max(guest.only_looks_until, host_.person.hands_rest_until); }

bool Seat::controls() const {
    return hosts() && path.can_send() && !path.lost() && let_in() && !guest.restricted && !only_looks() &&
           (guest.rights & proto::policy::control);
}

void Seat::end(std::string_view why) {
    over = true;
    if (!why.empty()) end_reason = why;
    release_input();
}

void Seat::note_activity() {
    if (!under_way()) return;
    last_activity = Clock::now();
    idle_warned = false;
}

void Seat::apply_input(const proto::InputEvent& event) {
    namespace input = proto::input;
    const bool presses = std::holds_alternative<input::Key>(event) || std::holds_alternative<input::Button>(event) ||
                         std::holds_alternative<input::Wheel>(event) ||
                         std::holds_alternative<input::SecureAttention>(event);
    if (presses) host_.person.peer_pressed = Clock::now();
    const bool moves = held.note(event);
    if ((presses || moves) && !guest.by_password) host_.person.guest_acted = Clock::now();
    host_.feed.hands_of(video_out.feed).push_input(event);
}

void Seat::release_input() {
    for (const auto& event : held.release()) apply_input(event);
}

std::string_view Seat::label() const {
    if (outgoing_to && !outgoing_to->empty()) return *outgoing_to;
    return peer_name.empty() ? session : peer_name;
}

std::string Seat::quoted_name() const {
    return peer_name.empty() || peer_name == invite::nameless ? std::string() : fmt::format("«{}»", peer_name);
}

std::string Seat::short_key() const { return std::string(first_chars(session, 8)) + "…"; }

}  // namespace qz::host
