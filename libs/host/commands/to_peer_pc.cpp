// What the specialist asks of the PC in his session.
#include "host/commands/commands.h"
#include "host/sessions/notices.h"

namespace qz::host {

namespace {

namespace control = proto::control;

// The session that the command is about, when its peer can be reached and heeds the specialist.
Seat* steered(Host& host, const HostCmd& from) {
    auto* seat = seat_of(host, from);
    return seat && seat->views() && !seat->over && !seat->outside() ? seat : nullptr;
}

void tell_peer(Host& host, const HostCmd& from, const proto::ControlMessage& message) {
    if (auto* seat = steered(host, from)) seat->path.send_control(message);
}

// Has that PC locked, signed out or switched off.
void send_power(Host& host, const HostCmd& from, const proto::ControlMessage& message, std::string_view confirmation) {
    auto* seat = steered(host, from);
    seat && seat->path.send_control(message) ? tell_about(host, seat->about(), confirmation)
                                             : tell_admin(host, from.user(), "Нет сеанса");
}

}  // namespace

void run(Host& host, const HostCmd& from, command::PickMonitor& wish) {
    tell_peer(host, from, control::PickScreen{wish.index});
}
void run(Host& host, const HostCmd& from, command::PinMonitor& wish) {
    if (auto* seat = steered(host, from); seat && seat->path.send_control(control::PinMonitor{wish.index}))
        seat->video_in.pinned_screen = wish.index;
}
void run(Host& host, const HostCmd& from, command::SetQualityMode& wish) {
    tell_peer(host, from, control::QualityMode{wish.mode});
}
void run(Host& host, const HostCmd& from, command::SetSound& wish) {
    tell_peer(host, from, control::SoundWanted{wish.on});
}
void run(Host& host, const HostCmd& from, command::SetBlank& wish) {
    auto* seat = steered(host, from);
    if (seat && seat->path.send_control(control::ScreenBlank{wish.on})) seat->grip.screen = wish.on;
}
void run(Host& host, const HostCmd& from, command::SetRecordingNotice& wish) {
    tell_peer(host, from, control::RecordingNotice{wish.on});
}
void run(Host& host, const HostCmd& from, command::PeerPing& wish) { tell_peer(host, from, control::Echo{wish.stamp}); }
void run(Host& host, const HostCmd& from, command::KillProcess& wish) {
    tell_peer(host, from, control::KillProcess{wish.pid});
}
void run(Host& host, const HostCmd& from, command::AskDiagnostics&) {
    tell_peer(host, from, control::DiagnosticsAsk{});
}

void run(Host& host, const HostCmd& from, command::SetInputLock& wish) {
    auto* seat = steered(host, from);
    if (!seat || !seat->path.send_control(control::InputLock{wish.on})) return;
    seat->grip.input = wish.on;
    tell_about(host, seat->about(),
               wish.on ? "Выключение ввода на том ПК запрошено" : "Включение ввода на том ПК запрошено");
}

void run(Host& host, const HostCmd& from, command::Lock&) {
    send_power(host, from, control::LockScreen{}, "Блокировка запрошена");
}
void run(Host& host, const HostCmd& from, command::SignOut&) {
    send_power(host, from, control::SignOut{}, "Выход запрошен");
}
void run(Host& host, const HostCmd& from, command::PowerOff&) {
    send_power(host, from, control::PowerOff{}, "Выключение запрошено");
}

void run(Host& host, const HostCmd& from, command::SafeModeReboot&) {
    fanout_admin(host.programs, from.user(),
                 event::Notice{"Перезагрузка в безопасном режиме запрещена: безопасный одноразовый запуск не "
                               "поддерживается. Команда на удалённый ПК не отправлена; продолжение сеанса после "
                               "перезагрузки этим запросом не запланировано."});
}

void run(Host& host, const HostCmd& from, command::Reboot&) {
    auto* seat = steered(host, from);
    if (!seat || !seat->path.send_control(control::Reboot{})) return;
    tell_about(host, seat->about(), "Перезагрузка запрошена");
    for (const auto& window : host.seats.outgoing)
        if (window.outgoing_to == seat->outgoing_to && window.user == seat->user)
            host.book.plan(window, Resume::peer_restarts);
    tell_about(host, seat->about(),
               host.book.planned(seat->session) ? "После подъёма сеанс продолжится тем же паролем"
                                                : "Когда тот ПК снова включится, подключитесь ещё раз");
}

void run(Host& host, const HostCmd&, command::Terminal& wish) {
    namespace terminal = proto::terminal;
    constexpr std::uint8_t rejected = 6;
    auto* seat = host.seats.outgoing.by_id(wish.session);
    if (!seat || !terminal::is_request(wish.message) || !terminal::bounded(wish.message)) return;
    if (seat->views() && !seat->outside() && seat->path.send_control(control::Terminal{wish.message})) return;
    // That PC doesn't heed him yet, there is no road just now, or a long command does not fit into a datagram.
    if (const auto* run = std::get_if<terminal::Run>(&wish.message))
        fanout_admin(host.programs, seat->user,
                     event::TerminalOutput{wish.session, terminal::Status{run->run, rejected, {}}});
}

}  // namespace qz::host
