#include "host/sessions/watchers.h"

#include "channel/sentences.h"
#include "diag/log.h"
#include "host/sessions/access.h"
#include "host/sessions/notices.h"
#include "host/sessions/terminal_and_tunnels.h"
#include "lifecycle/windows.h"
#include "platform/sessions.h"

namespace qz::host {

namespace {

constexpr auto open_again = 10s;

bool somebody_sees(const Host& host) {
    return std::ranges::any_of(host.programs, [](const auto& program) {
        return !program->outbox->closed() && program->at_screen &&
               (program->role == Role::Client || program->watch_sessions);
    });
}

// Whom the person has let in, and who may have ended the window. `for_long`: he does so over and over.
void hold_back_guests(Host& host, bool begins, bool for_long) {
    for (auto& seat : host.seats.incoming) {
        auto& guest = seat.guest;
        if (!seat.let_in() || guest.by_password) continue;
        guest.only_looks_until = std::max(guest.only_looks_until, Clock::now() + 1s);
        if (begins) tell_guest(seat, "Окно Q-Zandrel на том ПК закрылось. Пока его нет, вы только смотрите");
        if (for_long && seat.terminal.allowed()) send_terminal(seat, seat.terminal.revoke());
    }
}

void tell_of_return(Host& host) {
    for (auto& seat : host.seats.incoming)
        if (seat.let_in() && !seat.guest.by_password)
            tell_guest(seat, "Окно Q-Zandrel на том ПК снова открыто, работайте дальше");
}

}  // namespace

void open_missing_window(Host& host) {
    auto& missing = host.person.no_window;
    const bool wanted = std::ranges::any_of(host.seats.incoming,
                                            [](const Seat& seat) { return seat.let_in() || pending_consent(seat); });
    if (!wanted || somebody_sees(host)) {
        if (std::exchange(missing, {})) tell_of_return(host);
        return;
    }
    const auto session = platform::console_session();
    // Nobody, or his desktop isn't up yet.
    if (!session || !session->user || session->environment.empty() || !lifecycle::has_client_window()) return;
    const auto now = Clock::now();
    const bool begins = !missing || missing->logon != session->logon;
    if (begins) missing = {.logon = session->logon, .since = now};
    hold_back_guests(host, begins, now - missing->since >= open_again);
    if (!begins && now - missing->opened < open_again) return;
    missing->opened = now;
    host.on_pool(lifecycle::open_client_window, [begins](Host&, const Result<>& opened) {
        if (begins || !opened)
            diag("входящий сеанс без окна Client: {}", opened
                                                           ? "окно запущено в сеансе пользователя"
                                                           : fmt::format("окно не запущено ({})", opened.error().text));
    });
}

void tell_end_of_recording(Host& host) {
    const bool gone =
        std::ranges::any_of(host.person.recorders, [&](auto serial) { return !host.seats.by_serial(serial); });
    host.person.recorders.clear();
    for (const auto& seat : host.seats.incoming)
        if (seat.recorded) host.person.recorders.push_back(seat.serial);
    if (gone && host.person.recorders.empty()) tell_client_end(host, sentence::not_recorded);
}

void tell_that_nobody_sees(Host& host) {
    const bool unseen =
        host.feed.live() && host.feed.hidden() && std::ranges::any_of(host.programs, [](const auto& program) {
            return program->role == Role::Client && program->at_screen;
        });
    if (std::exchange(host.person.unseen, unseen) == unseen) return;
    if (!unseen) {  // or nobody looks any more
        if (host.feed.live() && !host.feed.hidden()) tell_client_end(host, sentence::seen);
        return;
    }
    const auto desktop = platform::console_session().value_or(platform::Session()).environment;
    const auto kind = desktop.find("XDG_CURRENT_DESKTOP");
    const bool plasma = kind != desktop.end() && kind->second == "KDE";
    tell_client(host, plasma ? "Специалист не видит экран: рабочий стол работает на Wayland. Выйдите из системы и "
                               "при входе выберите вариант «X11»"
                             : "Специалист не видит экран: рабочий стол работает на Wayland. Выйдите из системы и "
                               "при входе выберите вариант «на Xorg»");
}

}  // namespace qz::host
