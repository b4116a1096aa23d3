#include "host/commands/window.h"

#include "channel/sentences.h"
#include "host/commands/account.h"
#include "host/commands/commands.h"
#include "host/commands/settings.h"
#include "host/sessions/chat.h"
#include "host/sessions/notices.h"
#include "host/sessions/session_lists.h"
#include "lan/addresses.h"
#include "lan/settings.h"
#include "screen/sound.h"
#include "state/policies.h"

namespace qz::host {

namespace {

// Whether there is an offer it asks for itself.
event::UpdateNotice no_offer(Role role) {
    const auto component = std::uint8_t(role);
    return updates::no_offer(component, updates::installed(component));
}

// A session to another PC, for the specialist's program.
void show_outgoing(const Host& host, Program& program, const Seat& seat) {
    const bool asks = seat.visit.stage == Visit::asks_person && !seat.opened;
    const auto state = asks                                    ? "Ждём разрешения"
                       : seat.visit.stage == Visit::wants_code ? "Нужен код доступа"
                       : seat.outside()                        ? "Нужен пароль доступа на том ПК"
                                                               : "Сеанс продолжается";
    const auto text = fmt::format("{}\n{}", seat.label(), state);
    program.send(event::SeatStatus{seat.session, asks, seat.outside(), card(host, admin_title, text)});
    if (!seat.video_in.monitors.empty()) program.send(event::Monitors{seat.video_in.monitors});
    if (auto code = check_code(seat)) {
        code->label = seat.label();
        program.send(std::move(*code));
    }
    show_chat(program, seat);
}

void show_specialist(const Host& host, Program& program) {
    const auto& account = host.account;
    if (account.organization && account.serves(program.user)) {
        program.send(organization_info(host));
        if (account.profile) program.send(*account.profile);
    }
    // The one that he looks at comes last and stays on the screen.
    const Seat* current = host.seats.outgoing.first(program.user);
    event::LiveSessions live;
    for (const auto& seat : host.seats.outgoing) {
        if (!program.may_see(seat.user)) continue;
        if (&seat != current) show_outgoing(host, program, seat);
        live.sessions.push_back(seat.session);
    }
    if (current) show_outgoing(host, program, *current);
    program.send(live);
}

void show_settings(const Host& host, Program& program) {
    const auto& folder = host.cfg.state_dir;
    program.send(event::LanOnly{lan::lan_only_enabled(folder)});
    program.send(event::LanDiscovery{lan::lan_discovery_enabled(folder)});
    program.send(event::LanDirect{lan::lan_direct_enabled(folder)});
    program.send(event::LanPort{lan::configured_lan_port(folder)});
    program.send(event::SoundCapture{sound::configured_device(folder)});

    const auto rights = access_profile(folder);
    program.send(event::PasswordRights{rights});
    program.send(event::AccessMode{access_mode(folder)});
    program.send(event::AllowedDevices{load_acl(folder)});
    program.send(event::IdleLimit{idle_limit(folder)});
    program.send(event::FilesReceive{host.files_allowed});
    program.send(file_policy(rights));
    program.send(event::LockOnEnd{lock_on_end(folder)});
    program.send(tunnel_policy(rights));
    program.send(lan_allow_list(host.lan.rules.allowed));
    if (!lan::load_allow_list(folder))
        program.send(event::StatusLine{
            "Список разрешённых подсетей не читается: по IP никто не подключится, пока вы не зададите его заново"});
}

}  // namespace

event::LinkState link_state(const Host& host) {
    return {lan::local_addrs(), host.lan.port, host.lan.listener.has_value(), host.server.connected()};
}

void show_incoming(const Host& host, Program& program) {
    program.send(live_sessions(host, program));
    if (!program.at_screen) return;
    if (!host.person.live.empty())
        program.send(
            event::StatusLine{fmt::format("{}{} с", sentence::in_session, elapsed(host.person.live_since) / 1s)});
    for (const auto& seat : host.seats.incoming) {
        if (!seat.peer_name.empty()) program.send(event::SpecialistName{seat.session, seat.peer_name});
        if (seat.guest.stage == Guest::asks_person)
            program.send(event::ConsentRequest{seat.session, seat.guest.question});
        if (const auto id = seat.terminal.question()) program.send(event::TerminalAsk{seat.session, *id});
        if (const auto code = check_code(seat)) {
            program.send(*code);
            program.send(PackedEvent(*code).about(seat.session));
        }
        show_chat(program, seat);
    }
    if (host.seats.any_incoming(&Seat::recorded)) program.send(event::StatusLine{std::string(sentence::recorded)});
    if (host.person.input_off) program.send(event::StatusLine{std::string(sentence::input_off)});
}

void follow_screen(Host& host) {
    for (const auto& program : host.programs) {
        const bool here = program->speaks_for_this_pc();
        if (std::exchange(program->at_screen, here) == here || !here) continue;
        if (program->role == Role::Client) show_incoming(host, *program);
    }
}

void greet_again(Host& host) {
    for (const auto& program : host.programs) {
        program->send(ready_event(host.number, host.access_hash.has_value(), program->role));
        // The window of the person here starts afresh with it.
        if (program->role != Role::Client) continue;
        program->send(no_offer(program->role));
        show_incoming(host, *program);
        for (auto& seat : host.seats.incoming) seat.code_announced = false;
    }
}

void run(Host& host, const HostCmd& from, command::Hello&) {
    auto& program = *from.program;
    program.at_screen = program.speaks_for_this_pc();
    program.send(ready_event(host.number, host.access_hash.has_value(), program.role));
    program.send(no_offer(program.role));
    program.send(link_state(host));
    if (program.role == Role::Admin) {
        host.mention(proto::wire::Product{std::uint8_t(program.role), std::string(product::admin.version)});
        show_specialist(host, program);
    }
    show_settings(host, program);
    if (program.role == Role::Client) show_incoming(host, program);
    if (program.role == Role::Client && program.at_screen && !host.why_new.empty())
        program.send(event::Notice{card(host, client_title, host.why_new)});
    host.programs.push_back(from.program);
}

void run(Host& host, const HostCmd& from, command::SelectScope& wish) {
    host.seats.outgoing.focus(from.user(), wish.scope);
    if (const auto* seat = host.seats.outgoing.by_id(wish.scope)) show_outgoing(host, *from.program, *seat);
}

}  // namespace qz::host
