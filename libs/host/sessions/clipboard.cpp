#include "host/sessions/clipboard.h"

#include "base/beat.h"
#include "host/seats/action_log.h"

namespace qz::host {

namespace {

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

clip::Peer peer_of(Host& host, Seat& seat) {
    return {
        .session = seat.serial,
        .exchange = seat.clipboard,
        .incoming = !seat.viewer(),
        .viewed = is_viewed(host, seat),
        .beside = !seat.viewer() && gets_files_beside(host, seat),
        .begun = seat.under_way() && !seat.guest.restricted,
        .connected = seat.ready() && seat.meant(),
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
        .gets_file = seat.files.streaming(),
        .heard = seat.path.heard()};
}

// The specialist's last session has lost its road, and this one takes its place.
void look_who_is_back(Host& host) {
    for (auto& seat : host.seats.incoming) {
        if (seat.clipboard.copies.skips || !seat.device()) continue;
        for (const auto& other : host.seats.incoming)
            if (other.clipboard.copies.skips && !other.reachable() && other.device() == seat.device())
                seat.clipboard.copies = other.clipboard.left();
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

std::function<bool(std::vector<platform::Path>)> expect_shelf(Host& host, Seat& seat) {
    return [&host, &seat, number = host.clipboard.begins(peer_of(host, seat))](std::vector<platform::Path> files) {
        // They may have come to another window than the one that he looks at.
        auto* viewed = seat.viewer() ? host.seats.outgoing.first(seat.user) : nullptr;
        const auto peer = peer_of(host, viewed && viewed->device() == seat.device() ? *viewed : seat);
        return host.clipboard.accept(peer, clip::Files{{files.begin(), files.end()}}, number);
    };
}

}  // namespace qz::host
