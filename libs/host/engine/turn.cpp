#include "host/engine/turn.h"

#include "host/engine/upkeep.h"
#include "host/sessions/access.h"
#include "host/sessions/clipboard.h"
#include "host/sessions/feeds.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/packet.h"
#include "host/sessions/session_lists.h"
#include "host/sessions/terminal_and_tunnels.h"
#include "host/sessions/video_out.h"
#include "proto/sound.h"

namespace qz::host {

namespace {

constexpr auto turn_period = 40ms;  // also for whatever waits for no event of its own
constexpr auto probe_period = 200ms;
constexpr auto window_frame_period = 50ms;

// While any of this is at hand, no installer may end the service.
bool busy(const Host& host) {
    bool seated = false;
    host.seats.each([&](const Seat&) { seated = true; });
    return seated || !host.lan.dials.empty() || !host.book.resumes.empty() || !host.forwards.list().empty() ||
           host.hand_out || host.net.pushes_waiting || host.server.push_backlog();
}

// An installer that waits hears of it between two control items: one of them may be about to open a session.
void answer_installer(Host& host, lifecycle::InstallationGate& gate) {
    if (!host.items_in_hand) gate.decide(busy(host));
}

// What has to be right before anything else is handled.
void begin_turn(Host& host, lifecycle::InstallationGate& gate) {
    sync_incoming_sessions(host);
    sync_incoming_requests(host);
    answer_installer(host, gate);
    host.book.sweep(host.seats.outgoing);
}

// This PC's sound, to the peers that want to hear it.
void send_sound(Host& host) {
    const bool wanted = host.seats.sound_wanted();
    host.ear.want(wanted);
    if (const auto error = host.ear.take_error()) tell_admin(host, everybody, fmt::format("Звук: {}", *error));
    while (const auto packet = wanted ? host.ear.take_packet() : std::nullopt) {
        const auto payload = proto::pack_audio(*packet);
        for (auto& seat : host.seats.incoming)
            if (seat && seat->sound_wanted && seat->watched()) seat->path.send_twice(proto::Channel::sound, payload);
    }
}

Task<> turn(Host& host, lifecycle::InstallationGate& gate) {
    for (;; co_await pause_for(turn_period)) {
        begin_turn(host, gate);
        host.seats.each([&](Seat& seat) { tick_terminal_and_tunnels(seat); });
        send_sound(host);
        tick_quality(host);
        for (auto& seat : host.seats.outgoing) {
            play_sound(host, *seat);
            flush_access_early(host, *seat);
        }
    }
}

Task<> handle_items(Host& host, lifecycle::InstallationGate& gate, Inbox<ControlItem> items) {
    while (auto item = co_await items.pop()) {
        begin_turn(host, gate);
        if (gate.sealed()) co_return;
        ++host.items_in_hand;
        try {
            co_await (*item)(host);
        } catch (...) {
            report_escaped("host", std::current_exception());  // when all ends, the next wait does
        }
        --host.items_in_hand;
    }
}

Task<> send_unanswered(Host& host) {
    while (auto request = co_await host.unanswered.pop()) co_await host.server.call(std::move(*request));
}

Task<> send_mentions(Host& host) {
    for (;; co_await host.mentioned.wait())
        while (!host.mentions.empty()) {
            auto request = std::move(host.mentions.front());
            host.mentions.erase(host.mentions.begin());
            co_await host.server.call(std::move(request));
        }
}

Task<> send_pictures(Host& host) {
    for (;;) {
        co_await host.video_news.wait();
        send_video(host);
    }
}

Task<> send_window_frame(Host& host) {
    for (;; co_await pause_for(window_frame_period)) publish_window_frame(host);
}

Task<> send_probes(Host& host) {
    for (;; co_await pause_for(probe_period)) {
        host.seats.each([](Seat& seat) { seat.path.send_probes(); });
        if (!host.hand_out) continue;
        for (auto& target : host.hand_out->targets) target->path.send_probes();
    }
}

Task<> handle_lan(Host& host) {
    while (auto event = co_await host.lan.events.next()) on_lan_event(host, std::move(*event));
}

}  // namespace

void start_turning(Host& host, lifecycle::InstallationGate& gate) {
    host.tasks.spawn("turn", turn(host, gate));
    host.tasks.spawn("control", handle_items(host, gate, host.items));
    host.tasks.spawn("disk", handle_items(host, gate, host.disk_items));
    host.tasks.spawn("server", send_unanswered(host));
    host.tasks.spawn("mentions", send_mentions(host));
    host.tasks.spawn("video", send_pictures(host));
    host.tasks.spawn("window frame", send_window_frame(host));
    host.tasks.spawn("probes", send_probes(host));
    host.tasks.spawn("LAN", handle_lan(host));
    host.tasks.spawn("upkeep", keep_up(host));
    host.tasks.spawn("clipboard", keep_clipboard(host));
    host.tasks.spawn("updates",
                     host.updater.run(gate, [&host] { return host.items_in_hand || busy(host); }, host.number));
}

}  // namespace qz::host
