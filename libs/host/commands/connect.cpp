#include "host/commands/connect.h"

#include "diag/log.h"
#include "host/commands/commands.h"
#include "host/sessions/access.h"
#include "host/sessions/feeds.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/packet.h"
#include "host/sessions/sent_away.h"
#include "host/sessions/session_lists.h"
#include "proto/pc_number.h"

namespace qz::host {

namespace {

namespace wire = proto::wire;
using Answer = Result<proto::Wire>;

void give_back(Host& host, const Answer& answer) {
    if (const auto* opened = answer ? std::get_if<wire::SessionOpened>(&*answer) : nullptr)
        decline(host, opened->session_id);
}

Task<> ask(Host& host, Called called, std::string name, std::shared_ptr<LocalAttempt> attempt, Inbox<Answer> answers) {
    const Instant start = Clock::now();
    const bool invited = !called.invitation.empty();
    auto answer = co_await (invited ? host.server.call(wire::InviteJoin{std::move(called.invitation)})
                                    : host.server.connect_named(called.number, std::move(name)));
    if (!invited)
        diag("дозвон {}: ответ сервера за {} мс", called.number,
             std::chrono::duration_cast<std::chrono::milliseconds>(elapsed(start)).count());
    if (attempt->cancelled)
        give_back(host, answer);
    else
        answers.push(std::move(answer));
}

// What the specialist reads when the server opened no session.
std::string why_not(const Host& host, const Answer& answer) {
    if (!answer && !host.server.connected())
        return "Сервер недоступен, по номеру не подключиться. Дождитесь восстановления связи или проверьте настройки "
               "сети";
    if (const auto* other = answer ? std::get_if<wire::ConnectElsewhere>(&*answer) : nullptr)
        return fmt::format("ПК на другом узле {}:{}", other->control_host, other->control_port);
    return refusal(answer, "Подключение не принято");
}

void opened(Host& host, const wire::SessionOpened& session, const Called& called, std::string name,
            const std::shared_ptr<LocalAttempt>& attempt) {
    if (!may_be_called(host, session.session_id, called.number, attempt->user))
        return notify_admin(host, attempt->user, "Сервер спутал новый сеанс с открытым. Подключитесь ещё раз");
    const std::string label = called.number.empty() ? "по приглашению" : called.number;
    host.book.begin(session.session_id, called.number, attempt->user);
    auto seat = open_seat(host, session.session_id, label);
    seat->user = attempt->user;
    begin_visit(*seat, session.needs_password, session.needs_allow);
    seat->specialist_name = std::move(name);
    seat->video_in.wanted_screen = called.screen;
    // What goes on under the old name goes on with the same PC.
    if (const auto* same = host.seats.outgoing.by_id(session.session_id)) {
        seat->was_with = same->device();
        seat->clipboard.copies = same->clipboard.left();
    }
    auto& opened = *seat;
    make_room_for_visit(host, attempt->user);
    if (!host.seats.outgoing.push(std::move(seat))) {
        decline(host, session.session_id);
        return notify_admin(host, attempt->user, fmt::format("Лимит исходящих сеансов — не больше {}", OutSeats::most));
    }
    start_receiving(host, opened);
    const auto state = session.needs_allow      ? "Ждём разрешения"
                       : session.needs_password ? "Нужен пароль доступа на том ПК"
                                                : "Сеанс открыт";
    tell_attempt(host, attempt,
                 {session.session_id, session.needs_allow, session.needs_password,
                  card(host, admin_title, fmt::format("{}\n{}", label, state))});
}

Task<> withdraw(Host& host, std::string session, std::uint64_t attempt, std::shared_ptr<Program> program) {
    const auto told = co_await host.server.hangup(std::move(session));
    program->send(event::AttemptState{attempt, told ? std::nullopt : std::optional(told.error().text)});
}

// The person here would take the end of a session to another PC for that of whoever works on this one.
void tell_ended(Host& host, const About& about, bool was_here, std::string_view outcome) {
    const event::Notice notice{card(host, "Q-Zandrel", outcome)};
    if (was_here) fanout_client(host.programs, notice);
    fanout_admin_scoped(host.programs, about, notice);
}

constexpr auto ended = "Сеанс завершён";

Task<> hang_up(Host& host, std::string session, std::optional<std::uint32_t> user, bool was_here) {
    const auto told = co_await host.server.hangup(session);
    tell_ended(host, {session, user}, was_here,
               told ? ended : fmt::format("Сервер не узнал о завершении: {}", told.error().text));
}

}  // namespace

Task<> connect_over_server(Host& host, Called called, std::shared_ptr<LocalAttempt> attempt) {
    if (!called.number.empty()) host.book.give_up(called.number, attempt->user);
    const std::string name = host.account.name_of(attempt->user);

    Inbox<Answer> answers(host.loop, 1);
    attempt->on_cancel = [answers]() mutable { answers.close(); };
    host.tasks.spawn("connect", ask(host, {called.number, std::move(called.invitation), {}}, name, attempt, answers));
    const auto answer = co_await answers.pop();
    attempt->on_cancel = {};

    if (!answer || attempt->cancelled) {
        if (answer) give_back(host, *answer);
        if (host.attempt == attempt) host.attempt.reset();
    } else if (const auto* session = *answer ? std::get_if<wire::SessionOpened>(&**answer) : nullptr) {
        opened(host, *session, called, name, attempt);
    } else {
        notify_admin(host, attempt->user, why_not(host, *answer));
    }
}

Task<> run(Host& host, const HostCmd& from, command::JoinByInvite& wish) {
    host.attempt.reset();
    cancel_dials(host, from.user());
    // People type it in groups, as they heard it.
    const auto& typed = wish.code.reveal();
    if (typed.find_first_not_of("0123456789- ") == typed.npos) wish.code = SecretText(proto::digits_of(typed));
    return connect_over_server(host, {{}, std::move(wish.code), {}}, from.new_attempt());
}

void run(Host& host, const HostCmd& from, command::CancelAttempt&) {
    const auto& attempt = *from.attempt;
    const std::string session = attempt.session;
    bool known_to_server = false;
    if (!session.empty()) {
        auto* seat = host.seats.outgoing.by_id(session);
        const bool current = host.attempt == from.attempt;
        const bool dialled = retire_dial(host, session);
        host.book.clear_session(session);
        known_to_server = seat ? !seat->lan : current && !dialled;
        if (seat) {
            seat->path.send_control(proto::control::HangUp{});
            drop_outgoing(host, session);
        } else if (current) {
            drop_pictures(host, {session, attempt.user});
        }
        if (current) host.attempt.reset();
    }
    if (known_to_server)
        host.tasks.spawn("cancel", withdraw(host, session, attempt.number, from.program));
    else
        from.program->send(event::AttemptState{attempt.number, {}});
}

void run(Host& host, const HostCmd& from, command::Hangup& wish) {
    const auto& session = wish.session;
    host.book.clear_session(session);
    bool over = retire_dial(host, session);
    auto* seat = host.seats.by_session(session);
    const auto user = seat ? seat->user : std::nullopt;
    const bool was_here = from.role == Role::Client || host.seats.incoming.by_id(session);
    if (!seat && !over) {  // it ended with another one, or before this service began
        ControlItem tell = [session](Host& host) -> Task<> { (void)co_await host.server.hangup(session); };
        from.program ? host.control(from.user(), std::move(tell)) : host.control(std::move(tell));
        over = true;
    }
    if (seat && (seat->lan || seat->reachable())) {
        say_goodbye(host, *seat);
        over = true;
    }
    // A specialist who works on this very PC ends his own session.
    const bool his_own = from.role == Role::Admin && host.seats.outgoing.by_id(session);
    if (auto* own = host.seats.outgoing.by_id(session)) {
        own->end_reason = "завершён на этом ПК";
        drop_outgoing(host, session);
    }
    std::optional<proto::PublicKey> sent_away;
    host.seats.incoming.drop_if([&](Seat& seat) {
        if (seat.session != session) return false;
        if (!his_own) {
            sent_away = seat.device();
            send_away(host, seat);
        }
        seat.end_reason = his_own ? "специалист завершил сеанс" : "завершил человек за этим ПК";
        return true;
    });
    refresh_live(host);
    announce_live_sessions(host);
    if (over)
        tell_ended(host, {session, user}, was_here, ended);
    else
        host.tasks.spawn("hang up", hang_up(host, session, user, was_here));

    // While he is here, he gets into further sessions unasked: the person may not know of the newest one yet.
    for (const auto& other : host.seats.incoming)
        if (sent_away && other.device() == sent_away) {
            command::Hangup next{other.session};
            return run(host, from, next);
        }
}

void follow_dismissal(Host& host) {
    if (!host.feed.dismissed()) return;
    std::vector<std::string> watching;
    for (const auto& seat : host.seats.incoming)
        if (seat.watched()) watching.push_back(seat.session);
    for (auto& session : watching) {
        command::Hangup wish{std::move(session)};
        run(host, {}, wish);
    }
}

}  // namespace qz::host
