#include "host/commands/window.h"

#include "host/commands/commands.h"
#include "host/commands/settings.h"
#include "host/notices.h"
#include "host/sessions/chat.h"
#include "host/sessions/session_lists.h"
#include "lan/addresses.h"
#include "lan/settings.h"
#include "screen/sound.h"
#include "state/policies.h"

namespace qz::host {

namespace {

void show_chat(Eye& eye, const Seat& seat) {
    if (!seat.chat.history.empty()) eye.send(chat_history(seat));
}

void show_code(Eye& eye, const Seat& seat, std::string label) {
    if (const auto& code = seat.path.verify_code())
        eye.send(event::CheckCode{code->digits, code->verified, std::move(label)});
}

bool owes_password(const Seat& seat) { return seat.access.password_required && !seat.video_in.frames; }

// A session to another PC, for the specialist's program.
void show_outgoing(const Host& host, Eye& eye, const Seat& seat, std::string_view state) {
    const auto text = fmt::format("{}\n{}", seat.label(), state);
    eye.send(event::SeatStatus{seat.session, false, owes_password(seat), card(host, admin_title, text)});
    if (!seat.video_in.monitors.empty()) eye.send(event::Monitors{seat.video_in.monitors});
    show_code(eye, seat, std::string(seat.label()));
    show_chat(eye, seat);
}

constexpr auto goes_on = "Сеанс продолжается";

void show_specialist(const Host& host, Eye& eye) {
    const auto& account = host.account;
    if (account.organization) {
        eye.send(organization_info(host));
        if (account.profile) eye.send(*account.profile);
    }
    // The one that he looks at comes last and stays on the screen.
    const Seat* current = host.seats.outgoing.first();
    event::LiveSessions live;
    for (const auto& seat : host.seats.outgoing) {
        if (seat.get() != current) show_outgoing(host, eye, *seat, goes_on);
        live.sessions.push_back(seat->session);
    }
    if (current) show_outgoing(host, eye, *current, goes_on);
    eye.send(live);
}

// The sessions and requests on this PC, for the person here.
void show_incoming(const Host& host, Eye& eye) {
    eye.send(event::LiveSessions{host.seats.live_ids()});
    for (const auto& seat : host.seats.incoming) {
        if (!seat) continue;
        if (!seat->peer_name.empty()) eye.send(event::SpecialistName{seat->session, seat->peer_name});
        if (seat->access.awaiting_consent) {
            const auto& text = seat->access.request_text;
            eye.send(event::ConsentRequest{seat->session, text});
            show_code(eye, *seat, specialist_number(text));
        }
        show_chat(eye, *seat);
    }
}

void show_settings(const Host& host, Eye& eye) {
    const auto& folder = host.cfg.state_dir;
    eye.send(event::LanOnly{lan::lan_only_enabled(folder)});
    eye.send(event::LanDiscovery{lan::lan_discovery_enabled(folder)});
    eye.send(event::LanDirect{lan::lan_direct_enabled(folder)});
    eye.send(event::LanPort{lan::configured_lan_port(folder)});
    eye.send(event::SoundCapture{sound::configured_device(folder)});

    const auto rights = access_profile(folder);
    eye.send(event::PasswordRights{rights});
    eye.send(event::AccessMode{access_mode(folder)});
    eye.send(event::AllowedDevices{load_acl(folder)});
    eye.send(event::IdleLimit{idle_limit(folder)});
    eye.send(event::FilesReceive{host.files_allowed});
    eye.send(file_policy(rights));
    eye.send(event::LockOnEnd{lock_on_end(folder)});
    eye.send(tunnel_policy(rights));
    eye.send(lan_allow_list(host.lan.rules.allowed));
}

}  // namespace

event::LinkState link_state(const Host& host) {
    return {lan::local_addrs(), host.lan.port, host.lan.listener.has_value(), host.server.connected()};
}

void greet_again(Host& host) {
    for (const auto& eye : host.eyes) {
        eye->send(ready_event(host.number, host.access_hash.has_value(), eye->role));
        // The window of the person here starts afresh with it.
        if (eye->role != Role::Client) continue;
        eye->send(nothing_new(eye->role));
        show_incoming(host, *eye);
        for (auto& seat : host.seats.incoming)
            if (seat) seat->code_announced = false;
    }
}

void run(Host& host, const HostCmd& from, command::Hello&) {
    auto& eye = *from.window;
    eye.send(ready_event(host.number, host.access_hash.has_value(), eye.role));
    eye.send(nothing_new(eye.role));
    eye.send(link_state(host));
    if (eye.role == Role::Admin) {
        host.mention(proto::wire::Product{std::uint8_t(eye.role), std::string(product::admin.version)});
        show_specialist(host, eye);
    }
    show_settings(host, eye);
    if (eye.role == Role::Client) show_incoming(host, eye);
    host.eyes.push_back(from.window);
}

void run(Host& host, const HostCmd& from, command::SelectScope& wish) {
    host.seats.outgoing.focus(wish.scope);
    if (const auto* seat = host.seats.outgoing.by_id(wish.scope))
        show_outgoing(host, *from.window, *seat, owes_password(*seat) ? "Нужен пароль доступа на том ПК" : goes_on);
}

}  // namespace qz::host
