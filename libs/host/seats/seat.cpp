#include "host/seats/seat.h"

#include "base/text.h"
#include "host/seats/host.h"
#include "host/sessions/chat.h"
#include "host/sessions/opened.h"
#include "platform/places.h"
#include "terminal/command.h"

namespace qz::host {

namespace {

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
      host_(host) {}

Seat::~Seat() {
    input_ok = false;
    release_input();
    tunnels.reset();
    alog(*this, "Завершён: {}", end_reason);
    chat_end(host_, *this);
}

bool Seat::watched() const {
    return hosts() && ready() && !access.peer_restricted && (access.rights & proto::policy::view);
}

bool Seat::clipboard_ready() const {
    return ready() && !access.peer_restricted && (access.rights & proto::policy::clipboard);
}

void Seat::refresh_input() {
    input_ok = hosts() && path.has_road() && !path.lost() && let_in() && !access.peer_restricted &&
               (access.rights & proto::policy::control);
    if (!input_ok) release_input();
}

void Seat::note_activity() {
    if (!access.admitted) return;
    last_activity = Clock::now();
    idle_warned = false;
}

void Seat::release_input() {
    for (const auto& event : held.release()) host_.feed.feed_of(video_out.pinned_screen).push_input(event);
}

std::string_view Seat::label() const {
    if (outgoing_to && !outgoing_to->empty()) return *outgoing_to;
    return peer_name.empty() ? session : peer_name;
}

std::string Seat::short_key() const { return std::string(first_chars(session, 8)) + "…"; }

link::PathSetup path_setup(Host& host, std::function<void(Result<link::PathOutcome>)> report) {
    return {.device = host.server.device(),
            .ask = [&host](proto::Wire request) { return host.server.call(std::move(request)); },
            .report = std::move(report),
            .direct_allowed = platform::variable("QZ_FORCE_RELAY") != "1",
            .relay_certificate = host.relay_certificate};
}

std::unique_ptr<Seat> open_seat(Host& host, std::string session) {
    // The reports come while the path, and so the seat, is there.
    auto serial = std::make_shared<std::uint64_t>();
    auto setup = path_setup(host, [&host, serial](const Result<link::PathOutcome>& outcome) {
        if (auto* seat = host.seats.by_serial(*serial)) on_path(host, *seat, outcome);
    });
    auto seat = std::make_unique<Seat>(host, std::move(session), link::PathFollower(host.loop, std::move(setup)));
    *serial = seat->serial;
    return seat;
}

}  // namespace qz::host
