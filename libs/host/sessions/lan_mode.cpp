#include "host/sessions/lan_mode.h"

#include <algorithm>

#include "channel/sentences.h"
#include "diag/log.h"
#include "host/host.h"
#include "host/sessions/access.h"
#include "host/sessions/diagnostics.h"
#include "host/sessions/linked_keys.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/packet.h"
#include "host/sessions/session_lists.h"
#include "lan/settings.h"
#include "lan/target.h"
#include "lan/trust.h"
#include "proto/pc_number.h"

namespace qz::host {

namespace {

constexpr auto keep_alive_every = 5s;
constexpr auto answers_within = 3s;   // else the session is dead, and no reason to refuse a new one
constexpr unsigned told_at_once = 5;  // of those who come, each minute

lan::LanDoor::House house(const Host& host) {
    return {.has_password = host.access_hash.has_value(), .has_place = !host.seats.all_at_work()};
}

template <class Message>
void refuse(Host& host, const lan::From<Message>& asked, const Error& reason) {
    if (reason.code == lan::LanDoor::ignored) return;
    host.lan.listener->send(asked.from, lan::encode(lan::Refuse{asked.message.session_id, reason.text}), asked.own);
    const auto tell = [&](std::string_view kind, const std::string& text) {
        if (tell_counted(host, kind, text)) diag("{}", text);
    };
    const auto address = asked.from.address().to_string();
    if (reason.code == lan::LanDoor::no_password)
        tell("password", fmt::format("По локальной сети от {} отклонён запрос: пароль доступа не задан", address));
    if constexpr (requires { asked.message.device_key; })
        if (reason.code == lan::LanDoor::not_listed)
            tell("device", fmt::format("{}{} · {}", sentence::device_refused,
                                       lan::device_fingerprint(asked.message.device_key), address));
}

void answer(Host& host, const lan::LanSeat& seat) { host.lan.listener->send(seat.peer, seat.answer, seat.own); }

// The peer is in, as far as the access password lets it.
template <class Message>
void take_in(Host& host, const lan::From<Message>& asked, Result<lan::LanSession> agreed) {
    if (!agreed) return refuse(host, asked, agreed.error());
    auto& session = *agreed;
    const bool known = host.lan.knows(session.seat.peer_key);
    auto* place = place_in_line(host, session.session_id, known);
    if (!place) return refuse(host, asked, {"слишком много запросов сразу"});
    *place = std::make_unique<Seat>(host, session.session_id, std::move(session.path));
    auto& seat = **place;
    seat.peer_name = std::move(session.label);
    seat.lan = std::move(session.seat);
    seat.guest = {.to_password = true,
                  .known = known,
                  .requester = seat.lan->peer.address().to_string(),
                  .guard = seat.lan->guard};
    answer(host, *seat.lan);
    start_receiving(host, seat);
}

// Whether the session has a seat already. The peer that has it only missed our answer.
template <class Message>
bool answered_before(Host& host, const lan::From<Message>& asked) {
    const auto* seat = host.seats.by_session(asked.message.session_id);
    if (!seat) return false;
    if (seat->lan && lan::is_repeat(*seat->lan, asked.from)) answer(host, *seat->lan);
    return true;
}

void handle(Host& host, const lan::From<lan::OneStepRequest>& request) {
    if (!answered_before(host, request)) take_in(host, request, host.lan.door.on_one_step(request, house(host)));
}

void handle(Host& host, const lan::From<lan::CommitRequest>& request) {
    if (answered_before(host, request)) return;
    if (const auto answer = host.lan.door.on_commit(request, house(host)))
        host.lan.listener->send(request.from, *answer, request.own);
    else
        refuse(host, request, answer.error());
}

void handle(Host& host, const lan::From<lan::Reveal>& reveal) {
    if (!answered_before(host, reveal)) take_in(host, reveal, host.lan.door.on_reveal(reveal, house(host)));
}

void handle(Host& host, const lan::From<lan::CheckCode>& code) {
    auto* seat = host.seats.by_session(code.message.session_id);
    if (!seat || !seat->lan) return;
    const auto checked = lan::check_code(*seat->lan, code);
    if (checked == lan::CodeCheck::confirmed && seat->unheard()) peer_heard_us(host, *seat);
    if (checked != lan::CodeCheck::wrong) return;
    const auto refused = lan::encode(lan::Refuse{seat->session, lan::wrong_code});
    host.lan.listener->send(seat->lan->peer, refused, seat->lan->own);
    seat->end();
}

auto dial_of(Host& host, std::string_view session) {
    return std::ranges::find(host.lan.dials, session, [](const auto& each) { return each.dial.session_id(); });
}

void handle(Host& host, const lan::DialPending& pending) {
    if (const auto dial = dial_of(host, pending.session_id); dial != host.lan.dials.end())
        notify_about(host, {pending.session_id, dial->user}, "Ждём разрешения на том ПК");
}

void handle(Host& host, const lan::DialFailed& failed) {
    const auto dial = dial_of(host, failed.session_id);
    if (dial == host.lan.dials.end()) return;
    notify_about(host, {failed.session_id, dial->user}, fmt::format("Сеанс закрыт: {}", failed.reason));
    host.lan.dials.erase(dial);
}

void handle(Host& host, lan::DialAnswered& answered) {
    const auto found = dial_of(host, answered.answer.session_id);
    if (found == host.lan.dials.end()) return;
    auto [dial, screen, user] = std::move(*found);
    host.lan.dials.erase(found);
    const bool password_needed = answered.answer.password_required;
    auto session = dial.finish(std::move(answered));
    if (!session)
        return notify_about(host, {dial.session_id(), user}, fmt::format("Сеанс закрыт: {}", session.error().text));

    make_room_for_visit(host, user);
    if (host.seats.outgoing.full(user)) {
        session->path.send_control(proto::control::HangUp{});
        fanout_admin(host.programs, user, event::SessionClosed{session->session_id});
        return notify_admin(host, user, fmt::format("Лимит исходящих сеансов — не больше {}", OutSeats::most));
    }
    const auto address = dial.target().address().to_string();
    auto made = std::make_unique<Seat>(host, session->session_id, std::move(session->path));
    auto& seat = *made;
    seat.outgoing_to = address;
    seat.user = user;
    seat.lan = std::move(session->seat);
    begin_visit(seat, password_needed);
    seat.visit.another_pc = is_another_pc(host, seat, seat.lan->peer_key);
    seat.video_in.wanted_screen = screen;
    host.seats.outgoing.push(std::move(made));

    const auto note =
        lan::lan_outgoing_note(password_needed, lan::lan_trust_note(host.cfg.state_dir, address, seat.lan->peer_key));
    fanout_admin(host.programs, seat.user,
                 event::SeatStatus{seat.session, false, password_needed,
                                   card(host, admin_title,
                                        fmt::format("{}\n{}. Код сверки {}", link::to_text(dial.target()), note,
                                                    lan::code_text(seat.lan->code)))});
    start_receiving(host, seat);
    seat_opened(host, seat);
}

void dial(Host& host, const lan::Endpoint& target, std::optional<std::uint8_t> screen,
          const std::shared_ptr<LocalAttempt>& attempt) {
    if (!screen) {
        const auto same_pc = [&](const lan::Endpoint& other) { return other.address() == target.address(); };
        const auto& open = host.seats.outgoing;
        const auto known = std::ranges::find_if(
            open, [&](const Seat& seat) { return seat.user == attempt->user && seat.lan && same_pc(seat.lan->peer); });
        auto* seat = known == open.end() ? nullptr : &*known;
        if (seat && elapsed(seat->path.heard()) >= answers_within) {
            say_goodbye(host, *seat);
            drop_outgoing(host, seat->session);
            seat = nullptr;
        }
        if (seat || std::ranges::any_of(host.lan.dials, [&](const auto& each) {
                return each.user == attempt->user && same_pc(each.dial.target());
            }))
            return tell_dialled(host, attempt->user, seat);
        cancel_dials(host, attempt->user);
    }
    const auto& specialist = host.account.name_of(attempt->user);
    const auto& name = specialist.empty() ? host.cfg.computer_name : specialist;
    auto dial = lan::LanDial::start(host.loop, host.key, name, target, host.lan.events);
    if (!dial) return notify_admin(host, attempt->user, dial.error().text);
    const auto session = dial->session_id();
    host.lan.dials.push_back({std::move(*dial), screen, attempt->user});
    tell_attempt(
        host, attempt,
        {session, true, false, card(host, admin_title, link::to_text(target) + "\nСоединяюсь по локальной сети")});
}

Task<> look_up(Host& host, std::string target, std::optional<std::uint8_t> screen,
               std::shared_ptr<LocalAttempt> attempt) {
    const auto start = Clock::now();
    const auto cancelled = host.lan.cancelled[attempt->user];
    const auto found = co_await lan::resolve_target(target);
    if (found) diag("адрес {} найден за {} мс", target, elapsed(start) / 1ms);
    if (cancelled != host.lan.cancelled[attempt->user] || attempt->cancelled) co_return;
    found ? dial(host, *found, screen, attempt) : notify_admin(host, attempt->user, found.error().text);
}

}  // namespace

void start_lan(Host& host) {
    const auto& folder = host.cfg.state_dir;
    host.lan.rules.number = proto::digits9(host.number);
    host.lan.rules.visible = lan::lan_discovery_enabled(folder);
    host.lan.rules.direct = lan::lan_direct_enabled(folder);
    for (const auto& address : lan::known_addresses(folder)) host.lan.note_address(address);
    for (auto& device : lan::known_devices(folder)) host.lan.rules.devices.insert(std::move(device));
    host.lan.rules.expects = [&host](std::string_view session) {
        return host.seats.by_session(session) || host.lan.door.expects(session);
    };
    host.lan.port = lan::configured_lan_port(folder);
    open_lan_listener(host, host.lan.port);
}

bool open_lan_listener(Host& host, std::uint16_t port) {
    auto& lan = host.lan;
    auto listener = lan::LanListener::start(host.loop, port, host.cfg.computer_name, lan.rules, lan.events, host.pool,
                                            collect_diagnostics);
    if (!listener) {
        if (std::exchange(lan.taken_port, port) != port)
            diag("порт {} для локальной сети занят: {}", port, listener.error().text);
        return false;
    }
    lan.taken_port = 0;
    lan.listener = std::move(*listener);
    lan.port = port;
    diag("локальная сеть: слушаю UDP {}", port);
    return true;
}

void peer_heard_us(Host& host, Seat& seat) {
    seat_opened(host, seat);
    fanout_client(host.programs, event::SpecialistName{seat.session, seat.peer_name});
    const auto address = seat.lan->peer.address().to_string();
    const auto text = fmt::format("По локальной сети подключается «{}» ({}), по паролю доступа. Код сверки {}",
                                  seat.peer_name, address, lan::code_text(seat.lan->code));
    if (const auto line = host.repeats.say("lan", text, told_at_once)) {
        diag("вход по локальной сети от {} ({}), по паролю", address, seat.peer_name);
        tell_client(host, *line);
    }
    announce_live_sessions(host);
}

void on_lan_event(Host& host, lan::LanEvent event) {
    std::visit([&](auto& typed) { handle(host, typed); }, event);
}

void connect_lan(Host& host, std::string target, std::optional<std::uint8_t> screen,
                 std::shared_ptr<LocalAttempt> attempt) {
    host.book.give_up(target, attempt->user);
    host.tasks.spawn("LAN target", look_up(host, std::move(target), screen, std::move(attempt)));
}

void cancel_dials(Host& host, std::uint32_t user) {
    ++host.lan.cancelled[user];
    std::erase_if(host.lan.dials, [&](const LanState::Dial& each) {
        if (each.user != user) return false;
        fanout_admin(host.programs, user, event::SessionClosed{each.dial.session_id()});
        return true;
    });
}

bool retire_dial(Host& host, std::string_view session) {
    return std::erase_if(host.lan.dials, [&](const auto& each) { return each.dial.session_id() == session; });
}

bool lan_sessions(const Host& host) {
    bool any = false;
    host.seats.each([&](const Seat& seat) { any |= seat.lan.has_value(); });
    return any;
}

void keep_lan_sessions(Host& host) {
    host.seats.each([now = Clock::now()](Seat& seat) {
        if (!seat.lan) return;
        if (now - seat.lan->last_keep_alive >= keep_alive_every) {
            seat.lan->last_keep_alive = now;
            seat.path.send_control(proto::control::Closing{});  // changes nothing there, but is heard
        }
    });
}

}  // namespace qz::host
