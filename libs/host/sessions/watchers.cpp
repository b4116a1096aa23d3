#include "host/sessions/watchers.h"

#include "channel/sentences.h"
#include "diag/log.h"
#include "host/sessions/access.h"
#include "host/sessions/notices.h"
#include "lifecycle/windows.h"
#include "platform/sessions.h"

namespace qz::host {

void open_missing_window(Host& host) {
    const auto& incoming = host.seats.incoming;
    if (incoming.begin() == incoming.end() || std::ranges::any_of(host.programs, [](const auto& program) {
            return !program->outbox->closed() && program->at_screen &&
                   (program->role == Role::Client || program->watch_sessions);
        }))
        return;
    const auto session = platform::console_session();
    if (!session || !session->user || session->environment.empty()) return;  // nobody, or his desktop isn't up yet
    bool wanted = false;
    for (auto& seat : incoming)
        if (!seat.access.closing && (seat.access.admitted || pending_consent(seat)))
            wanted |= std::exchange(seat.window_for, session->logon) != session->logon;
    if (!wanted) return;
    host.on_pool(lifecycle::open_client_window, [](Host&, const Result<>& opened) {
        diag("входящий сеанс без окна Client: {}", opened ? "окно запущено в сеансе пользователя"
                                                          : fmt::format("окно не запущено ({})", opened.error().text));
    });
}

void tell_end_of_recording(Host& host) {
    const bool gone = std::ranges::any_of(host.recorders, [&](auto serial) { return !host.seats.by_serial(serial); });
    host.recorders.clear();
    for (const auto& seat : host.seats.incoming)
        if (seat.recorded) host.recorders.push_back(seat.serial);
    if (gone && host.recorders.empty()) tell_client_end(host, sentence::not_recorded);
}

void tell_that_nobody_sees(Host& host) {
    const bool unseen =
        host.feed.live() && host.feed.hidden() && std::ranges::any_of(host.programs, [](const auto& program) {
            return program->role == Role::Client && program->at_screen;
        });
    if (std::exchange(host.unseen, unseen) || !unseen) return;
    const auto desktop = platform::console_session().value_or(platform::Session()).environment;
    const auto kind = desktop.find("XDG_CURRENT_DESKTOP");
    const bool plasma = kind != desktop.end() && kind->second == "KDE";
    tell_client(host, plasma ? "Специалист не видит экран: рабочий стол работает на Wayland. Выйдите из системы и "
                               "при входе выберите вариант «X11»"
                             : "Специалист не видит экран: рабочий стол работает на Wayland. Выйдите из системы и "
                               "при входе выберите вариант «на Xorg»");
}

}  // namespace qz::host
