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
#include "lan/trust.h"
#include "link/frames.h"
#include "proto/chat.h"
#include "state/policies.h"

namespace qz::host {

namespace control = proto::control;
namespace wire = proto::wire;

namespace {

constexpr std::size_t longest_password = 256;
constexpr auto relay_pause = 1s;  // after the server has refused to pass a password on

constexpr auto no_place = "на ПК уже три сеанса";

PasswordGuard* guard_of(const Seat& seat) { return (seat.lan ? seat.lan->guard : seat.access.guard).get(); }

void tell_peer(Seat& seat, std::string_view text) {
    seat.path.send_surely(proto::Channel::chat, proto::chat_line(std::string(text)));
}

void refuse(Host& host, Seat& seat, bool code) {
    send_control_early(host, seat, control::AccessRefused{code});
    if (!seat.lan) host.tell_server(wire::AccessFail{seat.session});
}

// Whether the peer may go on after this attempt.
bool count_attempt(Host& host, Seat& seat, bool right, bool final) {
    if (auto* guard = guard_of(seat); guard && note_attempt(*guard, right, final)) seat.over = true;
    if (!seat.access.known && !right) host.brake.note_failure();
    return right && !seat.over;
}

// What goes on without being allowed any more ends.
void hold_to(Seat& seat, std::uint32_t rights) {
    using proto::policy::Action, proto::policy::allows;
    seat.access.rights = rights;
    seat.refresh_input();
    if (!allows(rights, Action::control)) seat.input_locked = seat.screen_dark = false;
    if (seat.tunnels) seat.tunnels->allow(rights);
    if (!allows(rights, Action::sound)) seat.sound_wanted = false;
}

using Judged = void (*)(Host&, Seat&, bool right);

// Compares off the loop. Whatever else the peer sends meanwhile does not count.
Task<> compare(Host& host, std::uint64_t serial, SecretText attempt, std::optional<std::string> Host::* hash,
               Judged judged) {
    const auto stored = host.*hash;
    const bool right = co_await host.pool.run(
        [attempt = std::move(attempt), stored] { return access_password_matches(attempt.reveal(), stored); });
    auto* seat = host.seats.by_serial(serial);
    if (!seat) co_return;
    seat->access.judging = false;
    // By now it may have been let in another way.
    if (seat->over || !seat->access.awaiting_password) co_return;
    judged(host, *seat, right && stored == host.*hash);  // it may have been changed since
}

// Unless the peer's device may not try again yet.
void judge(Host& host, Seat& seat, SecretText attempt, std::optional<std::string> Host::* hash, Judged judged) {
    if (auto* guard = guard_of(seat); guard && !may_try(*guard)) {
        seat.over = true;
        send_control_early(host, seat, control::AccessRefused{hash == &Host::factor_hash});
        return;
    }
    seat.access.judging = true;
    if (seat.access.known)
        return host.tasks.spawn("password", compare(host, seat.serial, std::move(attempt), hash, judged));
    // Strangers stand in a line of their own. Who has left it meanwhile holds up nobody.
    host.strangers.push(
        [serial = seat.serial, attempt = std::move(attempt), hash, judged](Host& host) mutable -> Task<> {
            if (!host.seats.by_serial(serial)) co_return;
            co_await pause_for(host.brake.pause());
            co_await compare(host, serial, std::move(attempt), hash, judged);
        });
}

void password_judged(Host& host, Seat& seat, bool right) {
    if (!count_attempt(host, seat, right, !host.factor_hash)) return refuse(host, seat, false);
    if (!host.factor_hash) return let_in_by_password(host, seat);
    seat.access.factor_asked = true;
    send_control_early(host, seat, control::CodeNeeded{});
}

void factor_judged(Host& host, Seat& seat, bool right) {
    if (!std::exchange(seat.access.factor_asked, false)) return;  // the password is another one now
    if (!count_attempt(host, seat, right, true)) return refuse(host, seat, true);
    let_in_by_password(host, seat);
}

Task<> relay_access(Host& host, std::uint64_t serial, std::string session, Bytes sealed) {
    const auto sent = co_await host.server.relay_data(std::move(session), std::move(sealed));
    if (!sent) {
        diag("пароль доступа не ушёл через сервер: {}", sent.error().text);
        co_await pause_for(relay_pause);
    }
    auto* seat = host.seats.by_serial(serial);
    if (!seat) co_return;
    auto& access = seat->access;
    if (!sent)
        access.access_sent = false;
    else if (access.access_sent)  // and no newer one waits
        access.pending_access.reset();
}

// Why the password that waits doesn't go to this peer by itself; nothing when it does.
std::string_view doubt_about_peer(const Host& host, const Seat& seat) {
    const auto& access = seat.access;
    if (access.access_meant) return {};
    const auto device = seat.proven_device();
    if (!device)
        return "Связь не защищена от подмены, пароль не отправлен. Введите его ещё раз, если доверяете этой связи";
    return is_another_pc(host, seat, *device) ? another_pc : std::string_view();
}

}  // namespace

void judge_password(Host& host, Seat& seat, SecretText password) {
    auto& access = seat.access;
    if (seat.over || !access.awaiting_password || access.judging) {
        diag("пароль доступа пришёл вне ожидания — пропущен");
        return;
    }
    // It was right already: the peer has not heard that the code is owed.
    if (access.factor_asked) {
        send_control_early(host, seat, control::CodeNeeded{});
        return;
    }
    judge(host, seat, std::move(password), &Host::access_hash, password_judged);
}

void judge_factor(Host& host, Seat& seat, SecretText code) {
    auto& access = seat.access;
    if (seat.over || !access.factor_asked || access.judging) return;
    judge(host, seat, std::move(code), &Host::factor_hash, factor_judged);
}

void let_in_by_password(Host& host, Seat& seat) {
    seat.access.by_password = true;
    let_in(host, seat, access_profile(host.cfg.state_dir));
}

void let_in(Host& host, Seat& seat, std::uint32_t rights) {
    if (was_sent_away(host, seat, true)) {
        if (pending_consent(seat)) return;
        seat.access.awaiting_password = seat.access.factor_asked = seat.access.by_password = false;
        tell_peer(seat, "Здесь недавно завершили сеанс. Ждём разрешения человека за этим ПК");
        return ask_person(host, seat,
                          seat.lan ? fmt::format("{}\n{}{}", seat.peer_name, sentence::local_network,
                                                 seat.lan->peer.address().to_string())
                                   : fmt::format("{}\n{}", seat.peer_name, seat.access.specialist));
    }
    if (was_sent_away(host, seat, false)) seat.access.only_looks_until = Clock::now() + only_looks;
    admit(host, seat, rights);
    if (!seat.let_in()) return;
    tell_consent(host, seat, true);
    if (seat.access.only_looks_until)
        tell_peer(seat, "Здесь только что завершили сеанс. Мышь и клавиатура заработают через 15 секунд");
}

void admit(Host& host, Seat& seat, std::uint32_t rights) {
    auto& access = seat.access;
    if (seat.over) return;
    if (!access.admitted && host.seats.all_at_work()) {
        seat.over = true;
        seat.end_reason = no_place;
        return notify_client(host, fmt::format("Подключение «{}» отклонено: {}", seat.peer_name, no_place));
    }
    access.awaiting_password = access.awaiting_consent = access.factor_asked = false;
    access.admitted = true;
    access.only_looks_until = std::max(access.only_looks_until, host.hands_rest_until);
    seat.note_activity();  // the time that it took to get in does not count
    hold_to(seat, rights);
    ensure_seat_log(host, seat);
    refresh_live(host);
    host.feed.feed_of(seat.video_out.feed).request_key_frame();
    remember_admitted_lan(host, seat);
    publish_monitors(host, seat);
    tell_mac(seat);
}

void narrow_rights(Host& host) {
    const auto& folder = host.cfg.state_dir;
    const auto by_password = access_profile(folder), by_person = level_profile(0, folder);
    for (auto& seat : host.seats.incoming) {
        if (!seat.access.admitted) continue;
        const auto rights = seat.access.rights;
        const auto left = proto::policy::within(rights, seat.access.by_password ? by_password : by_person);
        if (left != rights) hold_to(seat, left);
    }
    refresh_live(host);
}

void turn_back(Host& host, const std::function<bool(const Seat&)>& refused) {
    host.seats.incoming.drop_if([&](Seat& seat) {
        const auto& access = seat.access;
        const bool owes_password = access.password_required || access.awaiting_password || access.factor_asked;
        if (access.admitted || !owes_password || !refused(seat)) return false;
        say_goodbye(host, seat);
        return true;
    });
    refresh_live(host);
    announce_live_sessions(host);
}

void ask_person(Host& host, Seat& seat, std::string_view who) {
    auto& access = seat.access;
    access.request_text = card(host, client_title, fmt::format("{}{}", sentence::connects, who));
    access.awaiting_consent = true;
    access.consent_asked_at = Clock::now();
    fanout_here(host.programs, event::ConsentRequest{seat.session, access.request_text});
    seat.code_announced = false;  // the window shows none that came before
}

void tell_consent(Host& host, const Seat& seat, bool allow) {
    if (seat.lan) return;
    // The server waits for no answer where the password decides.
    if (seat.access.password_required) {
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
    const auto& access = seat.access;
    return access.awaiting_consent && !access.awaiting_password && !access.factor_asked && !seat.over &&
           access.consent_asked_at && elapsed(*access.consent_asked_at) < question_stands;
}

void queue_bound_access(Seat& seat, SecretText password) {
    auto& access = seat.access;
    if (seat.over) return;
    access.pending_access.reset();
    access.access_sent = false;
    const auto& text = password.reveal();
    if (text.empty() || longer_than(text, longest_password)) return;
    access.password_required = true;
    access.pending_access = std::move(password);
    access.access_meant = seat.open();
}

void flush_access_early(Host& host, Seat& seat) {
    auto& access = seat.access;
    auto& path = seat.path;
    if (seat.over) access.pending_access.reset();
    if (!access.pending_access || access.access_sent || !seat.open() || path.session_id() != seat.session) return;
    const bool by_server = !seat.views() && !seat.lan && host.server.connected();
    if (!seat.views() && !by_server) return;
    if (const auto reason = doubt_about_peer(host, seat); !reason.empty()) {
        access.pending_access.reset();
        host.book.cache_access(seat, {});
        return notify_about(host, seat.about(), reason);
    }
    const proto::ControlMessage message = control::AccessPassword{access.pending_access->clone()};
    if (!by_server) {
        if (!path.send_control(message)) return;
        access.access_sent = true;
        access.pending_access.reset();
    } else {
        const SecretBytes plain(proto::pack(message));
        auto sealed = path.seal_for_server(plain.reveal());
        if (sealed.empty()) return;
        access.access_sent = true;
        host.tasks.spawn("access", relay_access(host, seat.serial, seat.session, std::move(sealed)));
    }
}

bool policy_gate(Host& host, Seat& seat, proto::policy::Action action, Refuse refuse) {
    if (proto::policy::allows(seat.access.rights_in_use(), action)) return true;
    if (refuse == Refuse::aloud) {
        const std::string text(proto::policy::refusal(action));
        log_action(seat, "Отказ по политике: " + text);
        tell_counted(host, text, text);
    }
    return false;
}

void remember_admitted_lan(Host& host, const Seat& seat) {
    if (!seat.lan || !seat.lan->code_confirmed || !seat.let_in() || !seat.usable()) return;
    const auto address = seat.lan->peer.address().to_string();
    host.lan.note_known(address, seat.lan->peer_key);
    auto remember = [folder = host.cfg.state_dir, address, key = seat.lan->peer_key] {
        return lan::remember_device(folder, address, key);
    };
    // One after the other: each reads the list and writes it anew.
    host.keep([remember, for_specialist = seat.viewer(), user = seat.user](Host& host) -> Task<> {
        const auto kept = co_await host.pool.run(remember);
        if (kept) co_return;
        const auto text = fmt::format("Устройство не запомнено: {}", kept.error().text);
        for_specialist ? tell_admin(host, user, text) : tell_client(host, text);
    });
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
        if (!seat.access.awaiting_consent || !seat.access.consent_asked_at ||
            elapsed(*seat.access.consent_asked_at) < question_stands)
            return false;
        say_goodbye(host, seat);
        diag("запрос {} закрыт: «Разрешить» не нажали за {} с", seat.short_key(), question_stands / 1s);
        return true;
    });
}

}  // namespace qz::host
