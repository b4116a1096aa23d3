#include "host/engine/pushes.h"

#include "base/text.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "host/commands/hand_out.h"
#include "host/engine/resumes.h"
#include "host/sessions/access.h"
#include "host/sessions/control.h"
#include "host/sessions/feeds.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/sent_away.h"
#include "host/sessions/session_lists.h"
#include "lan/messages.h"
#include "lan/settings.h"
#include "lan/trust.h"
#include "proto/pc_number.h"
#include "state/policies.h"

namespace qz::host {

namespace {

namespace wire = proto::wire;
namespace choice = proto::policy::choice;

constexpr std::size_t invitations_kept = 8;
constexpr std::size_t longest_name = 64;  // of a session: no road takes more

void drop_incoming(Host& host, std::string_view session) {
    host.seats.incoming.drop_if([&](const Seat& seat) { return seat.session == session; });
}

void turn_away(Host& host, const std::string& session) {
    host.tell_server(wire::Hangup{session});
    drop_incoming(host, session);
}

// Programs in which somebody can say yes.
bool somebody_answers(const Host& host) {
    return std::ranges::any_of(host.programs, [](const auto& program) {
        return !program->outbox->closed() && (program->role == Role::Client || program->consent) &&
               program->speaks_for_this_pc();
    });
}

// Why the specialist may not even ask; nothing when he may.
std::optional<std::string_view> refusal_of(const Host& host, const std::string& number) {
    const auto& folder = host.cfg.state_dir;
    const bool has_password = host.access_hash.has_value();
    if (has_password && lan::lan_only_enabled(folder)) return "разрешён только вход из локальной сети";
    if (!acl_allows(load_acl(folder), number)) return "этот номер не в списке разрешённых";
    if (has_password) return {};
    const auto mode = access_mode(folder);
    if (mode == choice::ask_at_window && !somebody_answers(host))
        return "на том ПК не открыто окно Q-Zandrel Client, некому подтвердить запрос";
    if (mode == choice::password_only) return "вход без пароля выключен";
    return {};
}

// He asks again: only his new question stands. Other users of his PC have its number, too, but names of their own.
void drop_question_of(Host& host, std::string_view requester, std::string_view name, std::string_view new_session) {
    for (const auto& seat : host.seats.incoming)
        if (seat.guest.stage == Guest::asks_person && seat.guest.requester == requester && seat.peer_name == name &&
            seat.session != new_session)
            return turn_away(host, std::string(seat.session));
}

// The server alone says that somebody has invited him: that is no reason to let him in unasked.
void ask_about(Host& host, Seat& seat, std::string_view name) {
    auto who = fmt::format("{}\n{}", name, seat.guest.specialist);
    const auto& notes = host.net.invitations;
    if (const auto note = std::ranges::find(notes, seat.session, &wire::InviteNote::session_id); note != notes.end())
        who += fmt::format("\n{} «{}»", sentence::invited, invite::clean_name(note->inviter_name));
    diag("запрос подключения от {} ({})", proto::masked_number(seat.guest.specialist), name);
    ask_person(host, seat, who);
}

// By his key, once there is one: a server can give him a new number for every five guesses.
void recognise(Host& host, Seat& seat) {
    const auto device = seat.device();
    if (!device) return;
    seat.guest.known = lan::is_known_device(host.cfg.state_dir, *device);
    if (seat.guest.known && seat.guest.guard)
        seat.guest.guard = host.net.guards.unite(as_bytes(seat.guest.requester), *device);
}

void take_request(Host& host, const wire::Incoming& request) {
    const auto& session = request.session_id;
    if (host.seats.outgoing.by_id(session)) return;  // this PC asked for it, and serves nobody there
    // Further lines of either could say things of their own in the question.
    const auto name = person_name(request.specialist_name), shown_name = invite::clean_name(name);
    const auto number = proto::digits9(request.specialist_public_id).value_or(""), requester = "id:" + number;
    const bool known = std::ranges::count(lan::known_addresses(host.cfg.state_dir), requester) > 0;
    const bool has_password = host.access_hash.has_value();
    Guest guest{.to_password = has_password,
                .known = known,
                .requester = requester,
                .specialist = number,
                .guard = host.net.guards.peer(as_bytes(requester), known)};
    const auto refuse = [&](std::string_view reason) {
        diag("подключение {} отклонено без запроса: {}", proto::masked_number(number), reason);
        tell_refusal(host, number, reason);
        turn_away(host, session);
    };
    if (const auto reason = refusal_of(host, number)) return refuse(*reason);
    if (!has_password) drop_question_of(host, requester, shown_name, session);
    // Once he has a road he reads himself why he can't come in (greet). For that nobody has to make room, and
    // without a password he gets no road before somebody has said yes.
    const auto in_vain = no_way_in(host, guest);
    if (in_vain && !(has_password && host.seats.incoming.place_for(session))) return refuse(*in_vain);
    auto* seat = ensure_in(host, session, known);
    if (!seat) return refuse("слишком много запросов сразу");
    seat->peer_name = shown_name;
    fanout_client(host.programs, event::SpecialistName{session, seat->peer_name});
    seat->code_announced = false;  // the window forgets it with a session that has to be let in anew
    seat->guest = std::move(guest);
    recognise(host, *seat);  // the server may call again under the name of a session that has a key
    if (!has_password) return ask_about(host, *seat, name);
    diag("запрос подключения от {} ({}): ждём пароль, вопрос человеку не нужен", proto::masked_number(number), name);
}

void end_session(Host& host, const wire::Revoke& end) {
    const auto& [session, reason] = end;
    auto* seat = host.seats.by_session(session);
    if (!seat)
        return diag("сессия {}… закрыта: {} (она уже не активна, окна не уведомляются)", first_chars(session, 8),
                    reason);
    diag("сессия {} закрыта: {}", seat->short_key(), reason);
    seat->end_reason = reason;
    // The server only knows that he was not let in.
    const bool unanswered = seat->visit.stage == Visit::asks_person && elapsed(seat->opened_at) >= declined_unread;
    const auto text = fmt::format("Сеанс закрыт: {}", unanswered ? nobody_answered : reason);
    const auto user = seat->user;
    // It was to come back, but the other PC has not heard of the call: it may just be waking up.
    if (seat->was_with && !seat->open()) host.book.plan(*seat, Resume::link_lost);
    if (host.seats.outgoing.by_id(session)) {
        notify_about(host, {session, user}, text);
        drop_outgoing(host, session);
        if (host.book.planned(session)) tell_about(host, {session, user}, "Ждём подъём ПК");
    }
    if (host.seats.by_session(session)) {
        drop_incoming(host, session);
        notify_client(host, text);
    }
}

void take_relayed(Host& host, wire::RelayData& data) {
    auto* seat = host.seats.by_session(data.session_id);
    if (!seat) return;
    if (seat->open())
        on_relayed(host, *seat, data.body);
    else
        seat->early_message = std::move(data.body);
}

template <class Push>
concept AboutSession = requires(Push push) { push.session_id; };

std::string session_of(const proto::Wire& push) {
    return std::visit(
        []<class Push>(const Push& typed) {
            if constexpr (AboutSession<Push>) return typed.session_id;
            return std::string();
        },
        push);
}

// The push for the path of a session, which may wait for the server.
Task<> lead_path(Host& host, std::string session, proto::Wire push) {
    auto* seat = host.seats.by_session(session);
    if (!seat) co_return;
    const auto serial = seat->serial;
    const bool was_open = seat->open();
    if (std::holds_alternative<wire::AgreeKey>(push))
        seat->key_due = std::min(seat->key_due, Clock::now() + key_within);
    const auto outcome = co_await seat->path.on_wire(std::move(push));
    if (!(seat = host.seats.by_serial(serial))) co_return;
    on_path(host, *seat, outcome);
    if (!was_open && seat->open()) {
        if (seat->hosts()) recognise(host, *seat);
        if (seat->hosts() && seat->let_in()) call_back(host, *seat->device());  // the answer came before the key
        go_on(host, *seat);
        announce_code(host, *seat);
    }
    if (seat->viewer()) flush_access_early(host, *seat);
    if (seat->open() && seat->early_message) on_relayed(host, *seat, *std::exchange(seat->early_message, std::nullopt));
}

}  // namespace

Task<> route_push(Host& host, proto::Wire push) {
    auto session = session_of(push);
    // Those of the local network are none of the server's.
    if (session.size() > longest_name || lan::valid_session_id(session)) co_return;
    if (find_target(host.hand_outs, session)) co_return co_await lead_target(host, std::move(session), std::move(push));
    if (const auto* request = std::get_if<wire::Incoming>(&push)) {
        take_request(host, *request);
        std::erase_if(host.net.invitations, [&](const auto& each) { return each.session_id == session; });
        announce_live_sessions(host);
    } else if (auto* end = std::get_if<wire::Revoke>(&push)) {
        end_session(host, *end);
        announce_live_sessions(host);
    } else if (auto* note = std::get_if<wire::InviteNote>(&push)) {
        auto& kept = host.net.invitations;
        std::erase_if(kept, [&](const auto& each) { return each.session_id == note->session_id; });
        if (kept.size() >= invitations_kept) kept.pop_front();
        kept.push_back(std::move(*note));
    } else if (auto* data = std::get_if<wire::RelayData>(&push)) {
        take_relayed(host, *data);
    } else if (std::holds_alternative<wire::NodePoke>(push)) {
        host.mention(wire::NodePing{});
    } else if (!session.empty()) {
        co_await lead_path(host, std::move(session), std::move(push));
    }
    refresh_live(host);
}

}  // namespace qz::host
