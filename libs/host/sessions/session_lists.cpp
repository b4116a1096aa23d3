#include "host/sessions/session_lists.h"

#include "base/text.h"
#include "host/sessions/access.h"
#include "host/sessions/chat.h"
#include "host/sessions/linked_keys.h"
#include "host/sessions/notices.h"
#include "lan/agreement.h"

namespace qz::host {

namespace {

bool wants_sessions(const Program& program) {
    return program.at_screen && (program.role == Role::Client || program.watch_sessions);
}
bool wants_requests(const Program& program) {
    return program.at_screen && (program.role == Role::Client || program.consent);
}

// Sends `list` to those that want it and have another one; programs that are gone leave.
template <class List>
void sync(Programs& programs, bool (*wants)(const Program&), std::optional<List> Program::* sent, const List& list,
          auto send) {
    std::erase_if(programs, [&](const auto& program) {
        if (!wants(*program)) return false;
        if ((*program).*sent == list) return program->outbox->closed();
        if (!send(*program)) return true;
        (*program).*sent = list;
        return false;
    });
}

}  // namespace

void sync_incoming_sessions(Host& host) {
    if (std::ranges::none_of(host.programs, [](const auto& program) { return wants_sessions(*program); })) return;
    std::vector<event::IncomingSessionInfo> list;
    for (const auto& seat : host.seats.incoming)
        if (auto info = active_incoming_info(seat)) list.push_back(std::move(*info));
    sync(host.programs, wants_sessions, &Program::sent_sessions, list, [&](Program& program) {
        if (!program.send(event::IncomingSessions{list})) return false;
        if (program.role == Role::Client) return true;  // it gets chats anyway
        for (const auto& seat : host.seats.incoming)
            if (active_incoming_info(seat)) show_chat(program, seat);
        return true;
    });
}

void sync_incoming_requests(Host& host) {
    if (std::ranges::none_of(host.programs, [](const auto& program) { return wants_requests(*program); })) return;
    std::vector<proto::AddressRow> rows;
    for (const auto& seat : host.seats.incoming)
        if (pending_consent(seat)) rows.push_back({seat.session, seat.guest.question});
    sync(host.programs, wants_requests, &Program::sent_requests, rows,
         [&](Program& program) { return program.send(event::WaitingRequests{rows}); });
}

event::LiveSessions live_sessions(const Host& host, const Program& program) {
    auto live = host.seats.live_ids();
    const auto seen = program.sent_sessions.value_or(std::vector<event::IncomingSessionInfo>());
    if (!program.at_screen)
        std::erase_if(live, [&](const std::string& id) {
            return !std::ranges::count(seen, id, &event::IncomingSessionInfo::session);
        });
    return {std::move(live)};
}

void announce_live_sessions(Host& host) {
    std::erase_if(host.programs, [&](const auto& program) {
        return program->role == Role::Client && !program->send(live_sessions(host, *program));
    });
}

void tell_live_sessions(Host& host) {
    auto now = host.seats.live_ids();
    if (now == host.person.live) return;
    if (host.person.live.empty()) host.person.live_since = Clock::now();
    host.person.live = std::move(now);
    announce_live_sessions(host);
}

std::string specialist_of(const Seat& seat) {
    return seat.lan ? seat.lan->peer.address().to_string() : seat.guest.specialist;
}

std::optional<event::CheckCode> check_code(const Seat& seat) {
    if (seat.lan)
        return event::CheckCode{lan::code_text(seat.lan->code), seat.lan->code_confirmed, specialist_of(seat)};
    const auto& proof = seat.path.proof();
    if (!proof) return std::nullopt;
    return event::CheckCode{proof->code, !proof->code.empty(), specialist_of(seat)};
}

void announce_code(Host& host, Seat& seat) {
    if (seat.code_announced || (seat.lan && seat.viewer())) return;
    auto code = check_code(seat);
    if (!code) return;
    seat.code_announced = true;
    if (seat.viewer()) {
        code->label = seat.label();
        fanout_admin_scoped(host.programs, seat.about(), *code);
        const auto device = seat.proven_device();
        if (!device)
            notify_about(host, seat.about(), "Связь с тем ПК не защищена от подмены");
        else if ((seat.visit.another_pc = is_another_pc(host, seat, *device)))
            notify_about(host, seat.about(), another_pc);
        return;
    }
    fanout_here(host.programs, *code);
    // A window tells several sessions of one number apart.
    fanout_client(host.programs, PackedEvent(*code).about(seat.session));
    // Before he types it. Over the local network the person has read this already.
    if (seat.lan || seat.guest.stage != Guest::owes_password || no_way_in(host, seat.guest)) return;
    std::string who = seat.quoted_name();
    if (who.empty()) who = "специалист";
    tell_client(
        host,
        seat.proven_device()
            ? fmt::format("Подключается {} ({}), по паролю доступа. Код сверки {}", who, code->label, code->code)
            : fmt::format("Подключается {} ({}), по паролю доступа. Связь не защищена от подмены", who, code->label));
}

std::optional<event::IncomingSessionInfo> active_incoming_info(const Seat& seat) {
    if (!seat.let_in()) return std::nullopt;
    return event::IncomingSessionInfo{
        .session = seat.session,
        .name = trim(seat.peer_name).empty() ? "Специалист" : seat.peer_name,
        .peer = specialist_of(seat),
        .connected = seat.hosts() && seat.reachable(),
        .rights = (seat.guest.rights_in_use() & ~proto::policy::terminal) |
                  (seat.terminal.allowed() ? std::uint32_t(proto::policy::terminal) : 0),
        .lan = seat.lan.has_value(),
    };
}

std::string first_line_as_name(std::string_view text) { return person_name(trim(text.substr(0, text.find('\n')))); }

}  // namespace qz::host
