#include "host/sessions/clipboard.h"

#include "base/beat.h"
#include "host/seats/action_log.h"

namespace qz::host {

namespace {

constexpr auto first_look = 1s;
constexpr auto copy_price = 100ms;  // no PC sends more than ten a second

// The specialist looks at the session, and shares the clipboard: it belongs to whoever is at the screen.
bool is_viewed(const Host& host, const Seat& seat) {
    if (!seat.viewer() || &seat != host.seats.outgoing.first(seat.user)) return false;
    if (!seat.user || platform::is_our_equal(*seat.user)) return true;
    const auto session = platform::console_session();
    return session && session->user == seat.user;
}

// A specialist with several windows gets copied files once.
bool gets_files_beside(const Host& host, const Seat& seat) {
    return std::ranges::any_of(host.seats.incoming,
                               [&](const Seat& other) { return other.clipboard_ready() && seat.is_left_for(other); });
}

// What a specialist copies while he still owes the password goes out once he is in. For that the clipboard is looked at
// when he comes: what lies there by then does not.
bool looks_first(Seat& seat) {
    if (!seat.let_in() || !seat.usable() || (!seat.outside() && seat.meant())) return false;
    if (!seat.clipboard.since) seat.first_looks = Clock::now();
    return seat.first_looks && elapsed(*seat.first_looks) < first_look;
}

clip::Peer peer_of(Host& host, Seat& seat) {
    const bool looks = looks_first(seat);
    return {
        .session = seat.serial,
        .exchange = seat.clipboard,
        .incoming = !seat.viewer(),
        .viewed = is_viewed(host, seat),
        .beside = !seat.viewer() && gets_files_beside(host, seat),
        .connected = ((seat.ready() && seat.meant()) || looks) && !seat.guest.restricted,
        .rights = seat.guest.rights,
        .room = seat.path.bulk_room(),
        .send = [&seat](proto::Channel channel, ByteView payload) { return seat.path.send_channel(channel, payload); },
        .note =
            [&host, &seat](const std::string& line) {
                ensure_seat_log(host, seat);
                log_transfer(seat, line);
            },
        .tell =
            [&host, &seat](const std::string& text) {
                seat.charge(5ms);
                const event::StatusLine notice{text};
                seat.serves_peer() ? fanout_client(host.programs, notice)
                                   : fanout_admin(host.programs, seat.user, notice);
            },
        .send_surely = [&seat](proto::Channel channel,
                               ByteView payload) { return seat.path.send_surely(channel, payload); },
        .send_blindly = [&seat](proto::Channel channel,
                                ByteView payload) { return seat.path.send_blindly(channel, payload); },
        .blind_room = seat.path.blind_room(),
        .loss = seat.path.loss(),
        .away = seat.away(),
        .gets_later = looks || (seat.opened && seat.let_in() && !seat.outside() && !seat.usable()),
        .gets_file = seat.files.streaming(),
        .heard = seat.path.heard()};
}

// The specialist's last session has lost its road, and this one takes its place.
void look_who_is_back(Host& host) {
    for (auto& seat : host.seats.incoming) {
        if (seat.clipboard.since || !seat.device()) continue;
        if (std::ranges::any_of(host.seats.incoming, [&](const Seat& other) {
                return other.clipboard.since && !other.reachable() && other.device() == seat.device();
            }))
            seat.clipboard.since = 0;
    }
}

}  // namespace

Task<> keep_clipboard(Host& host) {
    for (;;) {
        look_who_is_back(host);
        std::vector<clip::Peer> peers;
        host.seats.each([&](Seat& seat) { peers.push_back(peer_of(host, seat)); });
        const auto pause = host.clipboard.step(peers);
        peers.clear();
        if (host.at_work())
            co_await pause_for(till_beat(pause));
        else
            co_await host.begun.wait();
    }
}

void on_clipboard_payload(Host& host, Seat& seat, ByteView payload) {
    if (host.clipboard.take(peer_of(host, seat), payload)) seat.charge(copy_price);
}

bool accept_shelf(Host& host, Seat& seat, std::vector<platform::Path> files) {
    // They may have come to another window than the one that he looks at.
    auto* viewed = seat.viewer() ? host.seats.outgoing.first(seat.user) : nullptr;
    const auto peer = peer_of(host, viewed && viewed->device() == seat.device() ? *viewed : seat);
    return host.clipboard.takes_files(peer) && host.clipboard.accept(peer, clip::Files{{files.begin(), files.end()}});
}

}  // namespace qz::host
