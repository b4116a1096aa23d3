#include "host/commands/connect.h"

#include "diag/log.h"
#include "host/commands/commands.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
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
    const auto visit = open_visit(host, session, called.number, attempt->user, std::move(name));
    if (!visit) return notify_admin(host, attempt->user, visit.error().text);
    auto& seat = **visit;
    seat.video_in.wanted_screen = called.screen;
    host.book.begin(seat.session, called.number, attempt->user);
    const auto state = session.needs_allow      ? "Ждём разрешения"
                       : session.needs_password ? "Нужен пароль доступа на том ПК"
                                                : "Сеанс открыт";
    tell_attempt(host, attempt,
                 {seat.session, session.needs_allow, session.needs_password,
                  card(host, admin_title, fmt::format("{}\n{}", seat.label(), state))});
}

Task<> withdraw(Host& host, std::string session, std::uint64_t attempt, std::shared_ptr<Program> program) {
    const auto told = co_await host.server.hangup(std::move(session));
    program->send(event::AttemptState{attempt, told ? std::nullopt : std::optional(told.error().text)});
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

    if (!answer) co_return;  // `ask` gives back what comes yet
    if (attempt->cancelled) co_return give_back(host, *answer);
    if (const auto* session = *answer ? std::get_if<wire::SessionOpened>(&**answer) : nullptr)
        opened(host, *session, called, name, attempt);
    else
        notify_admin(host, attempt->user, why_not(host, *answer));
}

Task<> run(Host& host, const HostCmd& from, command::JoinByInvite& wish) {
    cancel_dials(host, from.user());
    // People type it in groups, as they heard it.
    const auto& typed = wish.code.reveal();
    if (typed.find_first_not_of("0123456789- ") == typed.npos) wish.code = SecretText(proto::digits_of(typed));
    return connect_over_server(host, {{}, std::move(wish.code), {}}, from.new_attempt());
}

void run(Host& host, const HostCmd& from, command::CancelAttempt&) {
    const auto number = from.attempt->number;
    const auto& session = from.attempt->session;  // empty before there is one
    retire_dial(host, session);
    host.book.clear_session(session);
    auto* seat = host.seats.outgoing.by_id(session);
    const bool by_server = seat && !seat->lan;
    if (seat) {
        seat->path.send_control(proto::control::HangUp{});
        drop_outgoing(host, session);
    }
    if (by_server)
        host.tasks.spawn("cancel", withdraw(host, session, number, from.program));
    else
        from.program->send(event::AttemptState{number, {}});
}

}  // namespace qz::host
