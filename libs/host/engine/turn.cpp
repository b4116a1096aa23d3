#include "host/engine/turn.h"

#include "base/beat.h"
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

constexpr auto turn_period = 40ms;   // also for whatever waits for no event of its own
constexpr auto idle_period = 500ms;  // the same without a session: an installer may wait
constexpr auto probe_period = 200ms;
constexpr auto most_ringing = 10min;  // that may put off an update

// Strangers could keep updates out for ever, by calls that nobody answers and by wrong passwords.
bool rings(const Seat& seat) { return !seat.viewer() && seat.guest.stage == Guest::asks_person; }
bool is_at_work(const Seat& seat) {
    return !rings(seat) && (seat.viewer() || seat.guest.stage != Guest::owes_password);
}

bool any(const Host& host, bool (*fact)(const Seat&)) {
    bool found = false;
    host.seats.each([&](const Seat& seat) { found |= fact(seat); });
    return found;
}

// While any of this is at hand, no installer may end the service.
bool busy(const Host& host) {
    return any(host, is_at_work) || (host.rang < most_ringing && any(host, rings)) || !host.hand_outs.empty() ||
           !host.lan.dials.empty() || !host.book.resumes.empty() || !host.forwards.list().empty() ||
           host.net.pushes_waiting || host.server.push_backlog();
}

// An installer that waits hears of it between two control items: one of them may be about to open a session.
void answer_installer(Host& host, lifecycle::InstallationGate& gate) {
    if (!host.items_in_hand) gate.decide(busy(host));
    if (gate.sealed()) host.leaving.raise();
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
    host.feed.listen(wanted ? std::optional(host.sound_device) : std::nullopt);
    if (const auto error = host.feed.take_sound_error()) tell_admin(host, everybody, fmt::format("Звук: {}", *error));
    while (const auto packet = host.feed.take_sound()) {
        const auto payload = proto::pack_audio(*packet);
        for (auto& seat : host.seats.incoming)
            if (seat.sound_wanted && seat.watched()) send_sound(seat, payload);
    }
}

Task<> work_begins(Host& host) { co_await host.begun.wait(); }

Task<> idle_turn(Host& host) { co_await first_of(work_begins(host), pause_for(till_beat(idle_period))); }

void count_ringing(Host& host, Clock::duration time) {
    if (any(host, is_at_work))
        host.rang = {};
    else if (any(host, rings))
        host.rang += time;
}

Task<> turn(Host& host, lifecycle::InstallationGate& gate) {
    for (Instant last = Clock::now();;
         co_await (host.at_work() ? pause_for(till_beat(turn_period)) : idle_turn(host))) {
        const auto now = Clock::now();
        count_ringing(host, now - std::exchange(last, now));
        begin_turn(host, gate);
        host.seats.each([&](Seat& seat) { tick_terminal_and_tunnels(host, seat); });
        send_sound(host);
        tick_quality(host);
        publish_window_frame(host);
        for (auto& seat : host.seats.outgoing) {
            play_sound(host, seat);
            flush_access_early(host, seat);
        }
    }
}

// `counts`: an installer waits for what is in hand.
Task<> handle_items(Host& host, lifecycle::InstallationGate& gate, Inbox<ControlItem> items, bool counts = true) {
    while (auto item = co_await items.pop()) {
        begin_turn(host, gate);
        if (gate.sealed()) co_return;
        host.items_in_hand += counts;
        try {
            co_await (*item)(host);
        } catch (...) {
            report_escaped("host", std::current_exception());  // when all ends, the next wait does
        }
        host.items_in_hand -= counts;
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

Task<> send_probes(Host& host) {
    for (;; co_await (host.at_work() ? pause_for(till_beat(probe_period)) : work_begins(host))) {
        host.seats.each([](Seat& seat) { seat.path.send_probes(); });
        for (auto& [user, run] : host.hand_outs)
            for (auto& target : run.targets) target->path.send_probes();
    }
}

Task<> handle_lan(Host& host) {
    while (auto event = co_await host.lan.events.next()) contain("LAN", [&] { on_lan_event(host, std::move(*event)); });
}

// For what has to go on as long as the host runs: when it fails, the host begins anew.
void keep(Host& host, std::string name, Task<> task) {
    const auto watch = [](Host& host, std::string name, Task<> task) -> Task<> {
        try {
            co_await std::move(task);
        } catch (const std::exception& error) {
            report_escaped(name, std::current_exception());
            host.failure = fmt::format("{}: {}", name, error.what());
            host.leaving.raise();
        }
    };
    host.tasks.spawn(name, watch(host, name, std::move(task)));
}

}  // namespace

void start_turning(Host& host, lifecycle::InstallationGate& gate) {
    keep(host, "turn", turn(host, gate));
    keep(host, "control", handle_items(host, gate, host.items));
    keep(host, "disk", handle_items(host, gate, host.disk_items));
    keep(host, "strangers", handle_items(host, gate, host.strangers, false));
    keep(host, "server", send_unanswered(host));
    keep(host, "mentions", send_mentions(host));
    keep(host, "video", send_pictures(host));
    keep(host, "probes", send_probes(host));
    keep(host, "LAN", handle_lan(host));
    keep(host, "upkeep", keep_up(host));
    keep(host, "clipboard", keep_clipboard(host));
    // A service that somebody has started by hand can't be renewed by itself.
    if (host.cfg.harden_state)
        keep(host, "updates",
             host.updater.run(gate, [&host] { return host.items_in_hand || busy(host); }, host.number));
}

}  // namespace qz::host
