#include "link/said.h"

#include "proto/control.h"
#include "proto/cursor.h"
#include "proto/input.h"

namespace qz::link {
namespace {

using proto::Channel;

// A key or button that goes up: lost, that leaves it down there. Others than those of the first byte.
constexpr std::uint16_t first_release = 256;
std::optional<std::uint16_t> released(ByteView payload) {
    const auto event = proto::unpack<proto::InputEvent>(payload);
    const auto* key = event ? std::get_if<proto::input::Key>(&*event) : nullptr;
    const auto* button = event ? std::get_if<proto::input::Button>(&*event) : nullptr;
    if (key && !key->down) return first_release + std::uint8_t(key->vk);
    if (button && !button->down) return first_release * 2 + button->button;
    return {};
}

// No other message makes up for what ends a process or belongs to a command: each has its own.
constexpr std::uint16_t stands_alone = 256;
std::uint16_t kind_of_control(ByteView payload) {
    using namespace proto::control;
    const auto message = proto::unpack<proto::ControlMessage>(payload);
    const auto* terminal = message ? std::get_if<Terminal>(&*message) : nullptr;
    const bool of_command = terminal && !std::holds_alternative<proto::terminal::Consent>(terminal->message);
    return of_command || (message && std::holds_alternative<KillProcess>(*message)) ? stands_alone : payload[0];
}

// What a message is about: its first byte, the key or button that it lets go of, or the shape of which it is a piece.
std::uint16_t kind_of(Channel channel, ByteView payload) {
    if (channel == Channel::control) return kind_of_control(payload);
    if (channel == Channel::input) return released(payload).value_or(payload[0]);
    if (channel != Channel::cursor) return payload[0];
    const auto piece = proto::unpack<proto::CursorPiece>(payload);
    return piece ? piece->shape : 0;
}

// Copies follow a message so soon that nobody notices that it was lost, but not in one burst with it. Those of a long
// row wait until what took the copy before has passed.
constexpr Clock::duration soon[] = {20ms, 40ms, 100ms, 240ms}, spread[] = {60ms, 120ms, 240ms};
constexpr auto next_try = 300ms;    // while nothing comes from the peer
constexpr auto relay_passes = 40s;  // after so long the peer has what a relay took, if it is heard

constexpr Said::Manner usual{soon, 3min, 100ms};  // then the session is given up
constexpr Said::Manner typed{soon, 700ms, 100ms};
constexpr Said::Manner in_row{spread, 3min, 0ms};
constexpr Said::Manner sound{std::span(spread, 1), 300ms, Clock::duration::max()};

}  // namespace

Said::Said(Channel channel, ByteView payload, Bytes datagram, bool piece)
    : channel(channel),
      kind(kind_of(channel, payload)),
      manner(piece ? &in_row : &usual),
      datagram(std::move(datagram)) {
    if (channel == Channel::sound) manner = &sound;
    if (channel == Channel::input && kind < first_release) manner = &typed;
}

Instant Said::due() const {
    if (by_relay) return Instant::max();
    if (!times) return first;
    return last + (times <= manner->pauses.size() ? manner->pauses[times - 1] : next_try);
}

bool Said::needless(Instant heard, bool last_words) const {
    if (elapsed(first) >= (last_words ? typed : *manner).patience) return true;
    return by_relay ? elapsed(last, heard) >= relay_passes : times > manner->pauses.size() && heard > last;
}

bool Said::replaces(const Said& earlier) const {
    if (channel == Channel::input) return earlier.kind < first_release || kind == earlier.kind;
    if (channel == Channel::control) return kind == earlier.kind && kind != stands_alone;
    return channel == Channel::cursor && kind != earlier.kind;
}

bool Said::holds_up_row(Instant heard) const {
    return manner == &in_row && !by_relay && (!times || heard <= first + spread[0]);
}

}  // namespace qz::link
