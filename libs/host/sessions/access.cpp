#include "host/sessions/access.h"

#include "base/text.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "host/sessions/feeds.h"
#include "host/sessions/linked_keys.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/sent_away.h"
#include "host/sessions/session_lists.h"
#include "link/frames.h"
#include "state/policies.h"

namespace qz::host {

namespace control = proto::control;
namespace wire = proto::wire;

namespace {

constexpr std::size_t longest_password = 256;
constexpr auto between_attempts = 2s;  // at most, as long as he isn't locked out
constexpr auto relay_pause = 1s;       // after the server has refused to pass a password on

constexpr auto no_place = "на ПК уже три сеанса";

void refuse(Host& host, Seat& seat, bool code) {
    send_control_early(host, seat, control::AccessRefused{code});
    if (!seat.lan) host.tell_server(wire::AccessFail{seat.session});
}

// Whether the peer may go on after this attempt.
bool count_attempt(Host& host, Seat& seat, bool right, bool final) {
    if (auto& guard = seat.guest.guard; guard && note_attempt(*guard, right, final)) turn_out(seat, locked_out);
    if (!seat.guest.known && !right) host.brake.note_failure();
    return right && !seat.over;
}

// What goes on without being allowed any more ends.
void hold_to(Seat& seat, std::uint32_t rights) {
    using proto::policy::Action, proto::policy::allows;
    seat.guest.rights = rights;
    if (!allows(rights, Action::control)) seat.input_locked = seat.screen_dark = false;
    if (seat.tunnels) seat.tunnels->allow(rights);
    if (!allows(rights, Action::sound)) seat.sound_wanted = false;
}

void judged(Host& host, Seat& seat, bool right) {
    auto& stage = seat.guest.stage;
    const bool code = stage == Guest::owes_code, last = code || !host.factor_hash;
    const bool passed = count_attempt(host, seat, right, last);
    if (passed && last) return let_in_by_password(host, seat);
    stage = passed ? Guest::owes_code : Guest::owes_password;
    passed ? void(send_control_early(host, seat, control::CodeNeeded{})) : refuse(host, seat, code);
}

// Compares off the loop. Whatever else the peer sends meanwhile does not count.
Task<> compare(Host& host, std::uint64_t serial, SecretText attempt, Guest::Stage stage) {
    const auto& hash = stage == Guest::owes_code ? host.factor_hash : host.access_hash;
    const auto stored = hash;
    const bool right = co_await host.pool.run(
        [attempt = std::move(attempt), stored] { return access_password_matches(attempt.reveal(), stored); });
    auto* seat = host.seats.by_serial(serial);
    if (!seat) co_return;
    seat->guest.judged = false;
    // By now it may have been let in another way, or owe another password.
    if (!seat->over && seat->guest.stage == stage) judged(host, *seat, right && stored == hash);
}

Task<> relay_access(Host& host, std::uint64_t serial, std::string session, Bytes sealed) {
    const auto sent = co_await host.server.relay_data(std::move(session), std::move(sealed));
    if (!sent) {
        diag("пароль доступа не ушёл через сервер: {}", sent.error().text);
        co_await pause_for(relay_pause);
    }
    auto* seat = host.seats.by_serial(serial);
    if (!seat) co_return;
    auto& visit = seat->visit;
    if (!sent)
        visit.sent = false;
    else if (visit.sent)  // and no newer one waits
        visit.password.reset();
}

// Why the password that waits doesn't go to this peer by itself; nothing when it does.
std::string_view doubt_about_peer(const Host& host, const Seat& seat) {
    if (seat.visit.typed) return {};
    const auto device = seat.proven_device();
    if (!device)
        return "Связь не защищена от подмены, пароль не отправлен. Введите его ещё раз, если доверяете этой связи";
    return is_another_pc(host, seat, *device) ? another_pc : std::string_view();
}

}  // namespace

void judge(Host& host, Seat& seat, SecretText attempt, Guest::Stage stage) {
    auto& guest = seat.guest;
    if (seat.over || guest.judged) return;
    // The password was right already: the peer has not heard that the code is owed.
    if (guest.stage == Guest::owes_code && stage == Guest::owes_password)
        return void(send_control_early(host, seat, control::CodeNeeded{}));
    if (guest.stage != stage) return diag("пароль доступа пришёл вне ожидания — пропущен");
    if (guest.guard && !may_try(*guest.guard)) {
        send_control_early(host, seat, control::AccessRefused{stage == Guest::owes_code});
        return turn_out(seat, locked_out);
    }
    guest.judged = true;
    if (guest.known) return host.tasks.spawn("password", compare(host, seat.serial, std::move(attempt), stage));
    // Strangers stand in a line of their own. Who has left it meanwhile holds up nobody.
    host.strangers.push([serial = seat.serial, attempt = std::move(attempt), stage](Host& host) mutable -> Task<> {
        if (!host.seats.by_serial(serial)) co_return;
        co_await pause_for(host.brake.pause());
        co_await compare(host, serial, std::move(attempt), stage);
    });
}

void let_in_by_password(Host& host, Seat& seat) {
    seat.guest.by_password = true;
    let_in(host, seat, access_profile(host.cfg.state_dir));
}

void let_in(Host& host, Seat& seat, std::uint32_t rights) {
    if (was_sent_away(host, seat, true)) {
        if (pending_consent(seat)) return;
        seat.guest.by_password = false;
        tell_guest(seat, "Здесь недавно завершили сеанс. Ждём разрешения человека за этим ПК");
        return ask_person(host, seat,
                          seat.lan ? fmt::format("{}\n{}{}", seat.peer_name, sentence::local_network,
                                                 seat.lan->peer.address().to_string())
                                   : fmt::format("{}\n{}", seat.peer_name, seat.guest.specialist));
    }
    if (was_sent_away(host, seat, false)) seat.guest.only_looks_until = Clock::now() + hands_rest;
    admit(host, seat, rights);
    if (!seat.let_in()) return;
    tell_consent(host, seat, true);
    if (seat.only_looks())
        tell_guest(seat, "Здесь только что завершили сеанс. Мышь и клавиатура заработают через 15 секунд");
}

void admit(Host& host, Seat& seat, std::uint32_t rights) {
    auto& guest = seat.guest;
    if (seat.over) return;
    if (guest.stage != Guest::inside) {
        if (host.seats.all_at_work()) {
            turn_out(seat, no_place);
            return tell_refusal(host, specialist_of(seat), no_place);
        }
        if (auto* gone = host.seats.leaves_for(seat)) gone->end("связь потеряна, место занял другой сеанс");
    }
    guest.stage = Guest::inside;
    seat.note_activity();  // the time that it took to get in does not count
    hold_to(seat, rights);
    ensure_seat_log(host, seat);
    refresh_live(host);
    host.feed.feed_of(seat.video_out.feed).request_key_frame();
    publish_monitors(host, seat);
    tell_mac(seat);
}

std::optional<std::string_view> no_way_in(const Host& host, const Guest& guest) {
    const auto& guard = guest.guard;
    if (guest.to_password && guard && guard->next_attempt > Clock::now() + between_attempts) return locked_out;
    return host.seats.all_at_work() ? std::optional<std::string_view>(no_place) : std::nullopt;
}

void turn_out(Seat& seat, std::string_view why) {
    seat.end(why);
    if (!seat.unheard()) tell_guest(seat, fmt::format("Сеанс закрыт: {}", why));
}

void tell_refusal(Host& host, std::string_view who, std::string_view why) {
    const auto text = fmt::format("Подключение {} отклонено: {}", who, why);
    if (const auto line = host.repeats.say("call", text)) notify_client(host, *line);
}

void follow_settings(Host& host) {
    for (auto& seat : host.seats.incoming) {
        if (!seat.let_in()) continue;
        const auto rights = seat.guest.allowed(host.cfg.state_dir);
        if (rights == seat.guest.rights) continue;
        hold_to(seat, rights);
        if (rights & proto::policy::control && std::exchange(seat.input_refused, false))
            tell_guest(seat, "Мышь и клавиатура снова действуют");
        if (rights & proto::policy::clipboard && std::exchange(seat.clipboard_refused, false))
            tell_guest(seat, "Буфер обмена снова действует");
    }
    refresh_live(host);
}

void turn_out_if(Host& host, const std::function<bool(const Seat&)>& refused) {
    for (auto& seat : host.seats.incoming)
        if (!seat.over && seat.guest.stage != Guest::inside && seat.guest.to_password && refused(seat))
            turn_out(seat, "вход на тот ПК закрыт");
}

void ask_person(Host& host, Seat& seat, std::string_view who) {
    auto& guest = seat.guest;
    guest.question = card(host, client_title, fmt::format("{}{}", sentence::connects, who));
    guest.stage = Guest::asks_person;
    guest.asked_at = Clock::now();
    fanout_here(host.programs, event::ConsentRequest{seat.session, guest.question});
    seat.code_announced = false;  // the window shows none that came before
}

void tell_consent(Host& host, const Seat& seat, bool allow) {
    if (seat.lan) return;
    // The server waits for no answer where the password decides.
    if (seat.guest.to_password) {
        if (allow) host.tell_server(wire::Access{seat.session, true});
        return;
    }
    host.net.consents.push_back({seat.session, allow});
    host.tasks.spawn("consents", pass_consents(host));
}

Task<> pass_consents(Host& host) {
    if (std::exchange(host.net.passing_consents, true)) co_return;
    for (auto& waiting = host.net.consents; !waiting.empty();) {
        const auto tried = host.net.link;
        const auto [session, allow] = waiting.front();
        const auto told = co_await host.server.consent(session, allow);
        if (told || told.error().code == link::refused)
            waiting.pop_front();
        else if (host.net.link == tried)
            break;
    }
    host.net.passing_consents = false;
}

bool pending_consent(const Seat& seat) {
    return seat.guest.stage == Guest::asks_person && !seat.over && elapsed(seat.guest.asked_at) < question_stands;
}

void queue_bound_access(Seat& seat, SecretText password) {
    auto& visit = seat.visit;
    if (seat.over) return;
    visit.password.reset();
    visit.sent = false;
    const auto& text = password.reveal();
    if (text.empty() || longer_than(text, longest_password)) return;
    visit.by_password = true;
    if (visit.stage == Visit::called) visit.stage = Visit::wants_password;
    visit.password = std::move(password);
    visit.typed = seat.open();
}

void flush_access_early(Host& host, Seat& seat) {
    auto& visit = seat.visit;
    auto& path = seat.path;
    if (seat.over) visit.password.reset();
    if (!visit.password || visit.sent || !seat.open()) return;
    const bool by_server = !seat.views() && !seat.lan && host.server.connected();
    if (!seat.views() && !by_server) return;
    if (const auto reason = doubt_about_peer(host, seat); !reason.empty()) {
        visit.password.reset();
        host.book.cache_access(seat, {});
        return notify_about(host, seat.about(), reason);
    }
    const proto::ControlMessage message = control::AccessPassword{visit.password->clone()};
    if (!by_server) {
        if (!path.send_control(message)) return;
        visit.sent = true;
        visit.password.reset();
    } else {
        const SecretBytes plain(proto::pack(message));
        auto sealed = path.seal_for_server(plain.reveal());
        if (sealed.empty()) return;
        visit.sent = true;
        host.tasks.spawn("access", relay_access(host, seat.serial, seat.session, std::move(sealed)));
    }
}

bool policy_gate(Host& host, Seat& seat, proto::policy::Action action, Refuse refuse) {
    if (proto::policy::allows(seat.guest.rights_in_use(), action)) return true;
    if (refuse == Refuse::aloud) {
        const std::string text(proto::policy::refusal(action));
        log_action(seat, "Отказ по политике: " + text);
        tell_counted(host, text, text);
    }
    return false;
}

bool send_control_early(Host& host, Seat& seat, const proto::ControlMessage& message) {
    if (seat.lan || !host.server.connected()) return seat.usable() && seat.path.send_control(message);
    auto sealed = seat.path.seal_for_server(proto::pack(message));
    if (sealed.empty()) return false;
    host.tell_server(proto::wire::RelayData{seat.session, std::move(sealed)});
    return true;
}

void expire_requests(Host& host) {
    host.seats.incoming.drop_if([&](Seat& seat) {
        if (seat.guest.stage != Guest::asks_person || elapsed(seat.guest.asked_at) < question_stands) return false;
        say_goodbye(host, seat);
        diag("запрос {} закрыт: «Разрешить» не нажали за {} с", seat.short_key(), question_stands / 1s);
        return true;
    });
}

}  // namespace qz::host
