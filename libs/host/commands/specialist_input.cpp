#include "host/commands/specialist_input.h"

#include "diag/log.h"
#include "host/commands/commands.h"

namespace qz::host {

namespace {

constexpr auto between_moves = 16ms;

void note_refused(std::string_view reason) {
    static struct {
        std::uint64_t total = 0, noted = 0;
        std::optional<Instant> last;
    } refused;
    ++refused.total;
    if (refused.last && elapsed(*refused.last) < 5s) return;
    diag("ввод специалиста не ушёл в канал: {} (всего {}, с прошлой записи {})", reason, refused.total,
         refused.total - refused.noted);
    refused.noted = refused.total;
    refused.last = Clock::now();
}

void send_now(Seat& seat, const proto::InputEvent& event) {
    if (!seat.open() || !seat.viewer() || !seat.path.has_road()) return note_refused("путь не готов к отправке ввода");
    if (!seat.path.send_channel(proto::Channel::input, proto::pack(event)))
        note_refused("send_channel вернул отказ (нет ключа, пути или пакет велик)");
}

void release(Seat& seat) {
    auto& held = seat.held_move;
    const auto event = *std::exchange(held.event, std::nullopt);
    held.due.reset();
    held.last_sent = Clock::now();
    send_now(seat, event);
}

}  // namespace

void send_input(Seat& seat, const proto::InputEvent& event) {
    auto& held = seat.held_move;
    if (!std::holds_alternative<proto::input::PointerMove>(event)) {
        if (held.event) release(seat);
        return send_now(seat, event);
    }
    const bool too_soon = held.last_sent && elapsed(*held.last_sent) < between_moves;
    if (!held.event && !too_soon) {
        held.last_sent = Clock::now();
        return send_now(seat, event);
    }
    held.due = too_soon ? *held.last_sent + between_moves : Clock::now();
    held.event = event;
}

std::optional<Instant> send_held_moves(Host& host) {
    std::optional<Instant> next;
    for (const auto& seat : host.seats.outgoing) {
        const auto due = seat->held_move.due;
        if (!due) continue;
        if (*due <= Clock::now())
            release(*seat);
        else if (!next || *due < *next)
            next = due;
    }
    return next;
}

void run(Host& host, const HostCmd& from, command::Input& wish) {
    if (auto* seat = seat_of(host, from)) send_input(*seat, wish.event);
}

}  // namespace qz::host
