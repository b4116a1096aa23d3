// The specialist's mouse and keyboard on their way to the peer. Pointer moves go out every 16 ms at most, the newest
// one only; nothing overtakes an earlier move.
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

// Whether a key or button goes down, or up.
std::optional<bool> presses(const proto::InputEvent& event) {
    if (const auto* key = std::get_if<proto::input::Key>(&event)) return key->down;
    if (const auto* button = std::get_if<proto::input::Button>(&event)) return button->down;
    return {};
}

void send_now(Seat& seat, const proto::InputEvent& event) {
    const bool moves = std::holds_alternative<proto::input::PointerMove>(event);  // the next one makes up for it
    if (!seat.open() || !seat.viewer() || (moves && !seat.path.can_send()))
        return note_refused("путь не готов к отправке ввода");
    const auto payload = proto::pack(event);
    if (!(moves ? seat.path.send_channel(proto::Channel::input, payload)
                : seat.path.send_surely(proto::Channel::input, payload)))
        note_refused("send_channel вернул отказ (нет ключа, пути или пакет велик)");
    // On a direct road a release may overtake its key, which then stays down there and types on by itself.
    else if (presses(event) == false && seat.path.loses())
        seat.path.send_surely(proto::Channel::input, payload);
}

void send_move(Seat& seat, const proto::InputEvent& move) {
    seat.held_move = {.event = {}, .last_sent = Clock::now()};
    send_now(seat, move);
}

Task<> release_when_due(Host& host, std::uint64_t serial) {
    for (;;) {
        auto* seat = host.seats.by_serial(serial);
        if (!seat || !seat->held_move.event) co_return;
        const auto due = *seat->held_move.last_sent + between_moves;
        if (due <= Clock::now()) co_return send_move(*seat, proto::InputEvent(*seat->held_move.event));
        co_await pause_for(due - Clock::now());
    }
}

}  // namespace

void run(Host& host, const HostCmd& from, command::Input& wish) {
    auto* seat = seat_of(host, from);
    if (!seat) return;
    auto& held = seat->held_move;
    if (!std::holds_alternative<proto::input::PointerMove>(wish.event)) {
        if (held.event) send_move(*seat, proto::InputEvent(*held.event));
        send_now(*seat, wish.event);
        seat->visit.pressed |= presses(wish.event) == true;
        seat->grip.held.note(wish.event);
    } else if (held.event) {
        held.event = wish.event;
    } else if (!held.last_sent || elapsed(*held.last_sent) >= between_moves) {
        send_move(*seat, wish.event);
    } else {
        held.event = wish.event;
        host.tasks.spawn("pointer", release_when_due(host, seat->serial));
    }
}

}  // namespace qz::host
