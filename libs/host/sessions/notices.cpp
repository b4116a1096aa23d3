#include "host/sessions/notices.h"

#include "link/frames.h"
#include "proto/chat.h"

namespace qz::host {

std::string card(const Host& host, std::string_view title, std::string_view text) {
    return fmt::format("{}\nНомер: {}\n{}", title, host.number, text);
}

void tell(Host& host, std::string_view text) {
    tell_client(host, text);
    tell_admin(host, everybody, text);
}
void tell_here(Host& host, std::string_view text) { fanout_here(host.programs, event::StatusLine{std::string(text)}); }
void tell_client(Host& host, std::string_view text) {
    fanout_client(host.programs, event::StatusLine{std::string(text)});
}
void tell_guest(Seat& seat, std::string_view text) {
    seat.path.send_surely(proto::Channel::chat, proto::chat_line(text));
}
void tell_client_end(Host& host, std::string_view text) {
    const event::StatusLine line{std::string(text)};
    std::erase_if(host.programs, [&](const auto& program) {
        const bool saw = program->at_screen || (program->sent_sessions && !program->sent_sessions->empty());
        return program->role == Role::Client && saw && !program->send(line);
    });
}
void tell_admin(Host& host, std::optional<std::uint32_t> user, std::string_view text) {
    fanout_admin(host.programs, user, event::StatusLine{std::string(text)});
}
bool tell_counted(Host& host, std::string_view kind, std::string_view text) {
    const auto line = host.repeats.say(kind, text);
    if (line) tell_here(host, *line);
    return line.has_value();
}
void tell_counts(Host& host) {
    for (const auto& line : host.repeats.due()) tell_client(host, line);
}
void tell_about(Host& host, const About& about, std::string_view text) {
    fanout_admin_scoped(host.programs, about, event::StatusLine{std::string(text)});
}

void notify(Host& host, std::string_view text) {
    const event::Notice notice{card(host, client_title, text)};
    fanout_client(host.programs, notice);
    fanout_admin(host.programs, everybody, notice);
}
void notify_client(Host& host, std::string_view text) {
    fanout_client(host.programs, event::Notice{card(host, client_title, text)});
}
void notify_admin(Host& host, std::optional<std::uint32_t> user, std::string_view text) {
    fanout_admin(host.programs, user, event::Notice{card(host, admin_title, text)});
}
void notify_about(Host& host, const About& about, std::string_view text) {
    fanout_admin_scoped(host.programs, about, event::Notice{card(host, admin_title, text)});
}
void notify_both(Host& host, const Seat& seat, std::string_view text) {
    const event::Notice notice{card(host, "Q-Zandrel", text)};
    seat.viewer() ? fanout_admin(host.programs, seat.user, notice) : fanout_here(host.programs, notice);
}

std::string refusal(const Result<proto::Wire>& answer, std::string_view otherwise) {
    if (!answer) return answer.error().text;
    if (const auto* failure = std::get_if<proto::wire::Failure>(&*answer)) return failure->reason;
    if (const auto* rejected = std::get_if<proto::wire::ConnectRejected>(&*answer)) return rejected->reason;
    return otherwise.empty() ? link::unexpected(*answer).error().text : std::string(otherwise);
}

void tell_attempt(Host& host, const std::shared_ptr<LocalAttempt>& attempt, const event::SeatStatus& status) {
    attempt->session = status.session;
    if (!attempt->cancelled) fanout_admin(host.programs, attempt->user, status);
}

}  // namespace qz::host
