#include "host/sessions/packet.h"

#include "base/text.h"
#include "diag/log.h"
#include "host/sessions/access.h"
#include "host/sessions/chat.h"
#include "host/sessions/clipboard.h"
#include "host/sessions/control.h"
#include "host/sessions/files.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/notices.h"
#include "host/sessions/terminal_and_tunnels.h"
#include "host/sessions/video_in.h"
#include "proto/sound.h"

namespace qz::host {

namespace {

using proto::Channel;

constexpr auto drop_report_pause = 5s;
constexpr int notch = 120;

// Somebody who has been sent away must not go on acting by what he has left behind.
Clock::duration price_of(const proto::InputEvent& event) {
    if (std::holds_alternative<proto::input::PointerMove>(event)) return {};         // only the newest one counts
    if (std::holds_alternative<proto::input::SecureAttention>(event)) return 300ms;  // has a line in the log
    const auto* wheel = std::get_if<proto::input::Wheel>(&event);
    return 1ms * (1 + (wheel ? std::abs(wheel->delta) / notch : 0));
}

// Whether it does something here, rather than let go or point.
bool acts(const proto::InputEvent& event) {
    if (const auto* key = std::get_if<proto::input::Key>(&event)) return key->down;
    if (const auto* button = std::get_if<proto::input::Button>(&event)) return button->down;
    return std::holds_alternative<proto::input::Wheel>(event) ||
           std::holds_alternative<proto::input::SecureAttention>(event);
}

// Whether a newer message about the same key or button was there first: a direct road changes the order now and then.
bool overtaken(Seat& seat, const proto::InputEvent& event, std::uint64_t counter) {
    const auto* key = std::get_if<proto::input::Key>(&event);
    const auto* button = std::get_if<proto::input::Button>(&event);
    if (!key && !button) return false;
    auto& newest = seat.last_input[key ? key->vk : 0x10000u + button->button];
    if (counter < newest) return true;
    newest = counter;
    return false;
}

// A specialist hears from nobody else what the person has allowed: he would press and copy in vain.
void explain_input(Seat& seat, ByteView dropped) {
    if (seat.input_refused || !seat.may_watch() || (seat.guest.rights & proto::policy::control)) return;
    const auto event = proto::unpack<proto::InputEvent>(dropped);
    if (!event || !acts(*event)) return;
    seat.input_refused = true;
    tell_guest(seat, "Мышь и клавиатура не действуют: на том ПК вам разрешили только смотреть");
}

void on_input(Host& host, Seat& seat, ByteView payload, std::uint64_t counter) {
    if (!seat.controls()) {
        static std::optional<Instant> reported;
        ++host.counters.input_dropped;
        explain_input(seat, payload);
        const auto now = Clock::now();
        if (reported && elapsed(*reported, now) < drop_report_pause) return;
        reported = now;
        return diag(
            "ввод от специалиста отброшен на ПК: {} (всего {})",
            seat.hosts() ? "у сеанса нет права «управление» или он не допущен" : "этот узел не принимающая сторона",
            host.counters.input_dropped);
    }
    auto event = proto::unpack<proto::InputEvent>(payload);
    if (!event) return;
    seat.charge(price_of(*event));
    auto* button = std::get_if<proto::input::Button>(&*event);
    auto* key = std::get_if<proto::input::Key>(&*event);
    // A relay also keeps what he pressed on a dead line, and nobody expects that any more.
    if (!seat.path.loses() && seat.catches_up() && acts(*event)) return;
    if (button) host.counters.buttons += button->down;
    if (key) host.counters.keys += key->down;
    if (!overtaken(seat, *event, counter)) return seat.apply_input(*event);
    // Nobody would let go of a key whose release has come already.
    auto& down = key ? key->down : button->down;
    if (!down) return;
    seat.apply_input(*event);
    down = false;
    seat.apply_input(*event);
}

void on_clipboard(Host& host, Seat& seat, ByteView payload) {
    if (seat.clipboard_ready()) return on_clipboard_payload(host, seat, payload);
    if (!seat.hosts()) return;
    const bool first = !std::exchange(seat.clipboard_refused, true);
    const bool allowed =
        policy_gate(host, seat, proto::policy::Action::clipboard, first ? Refuse::aloud : Refuse::silently);
    if (first && !allowed && seat.may_watch())
        tell_guest(seat, "Буфер обмена не действует: на том ПК его не разрешили");
}

Task<> receive(Host& host, std::uint64_t serial) {
    link::PathPacket packet;
    while (auto* seat = host.seats.by_serial(serial)) {
        if (const auto pause = std::exchange(seat->heard_later, {}); pause > 0s) {
            co_await pause_for(pause);
            continue;
        }
        if (!co_await seat->path.receive(packet)) co_return;
        if ((seat = host.seats.by_serial(serial))) contain("seat", [&] { on_packet(host, *seat, packet); });
    }
}

}  // namespace

void on_packet(Host& host, Seat& seat, const link::PathPacket& packet) {
    if (packet.kind == link::PathPacket::Kind::path_gone) return;  // the upkeep looks after lost paths
    const auto opened = seat.path.take_channel(packet, seat.received);
    if (!opened) return;
    const auto [channel, payload, counter] = *opened;
    seat.note_heard();
    if (seat.unheard()) peer_heard_us(host, seat);

    using enum Channel;
    switch (channel) {
        case control:
            on_control(host, seat, payload);
            return wipe(seat.received);  // may have been a password
        case input:
            seat.note_activity();
            return on_input(host, seat, payload, counter);
        case video:
        case parity:
            return on_video(host, seat, channel, payload);
        case cursor:
            return on_cursor(host, seat, payload);
        default:
            break;
    }
    if (!seat.under_way() || !seat.usable()) return;
    switch (channel) {
        case clipboard:  // shows nobody at work here: he may have copied it for himself
            return on_clipboard(host, seat, payload);
        case chat:
            seat.note_activity();
            seat.charge(5ms);
            return chat_receive(host, seat, payload);
        case legacy_files:
        case disk:
            seat.note_activity();
            return on_files(host, seat, channel, payload);
        case sound:
            if (auto sound = seat.viewer() ? proto::unpack_audio(payload) : std::nullopt) {
                seat.charge(1ms);
                seat.sound_in.put(counter, std::move(*sound));
                play_sound(host, seat);
            }
            return;
        case tunnel:
            seat.note_activity();  // somebody works through it
            if (const auto message = proto::unpack_tunnel(payload)) on_tunnel(host, seat, *message);
            return;
        default:
            return;
    }
}

void send_sound(Seat& seat, ByteView payload) {
    // An older peer plays what comes when it comes: the second copy of a lost packet in the middle of later ones.
    if (seat.sorts_sound)
        seat.path.send_repeatedly(proto::Channel::sound, payload);
    else
        seat.path.send_blindly(proto::Channel::sound, payload);
}

void play_sound(Host& host, Seat& seat) {
    for (auto& sound : seat.sound_in.take())
        fanout_admin_seat(host.programs, seat.about(), event::Sound{std::move(sound)});
}

void start_receiving(Host& host, Seat& seat) { host.tasks.spawn("seat", receive(host, seat.serial)); }

}  // namespace qz::host
