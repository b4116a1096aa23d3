// A direct road loses a message now and then, and sometimes ends without a word. A relay loses none until it ends.
#include <algorithm>

#include "diag/tasks.h"
#include "link/path_state.h"
#include "proto/cursor.h"
#include "proto/input.h"

namespace qz::link {
namespace {

using proto::Channel;

// Copies follow the message so soon that nobody notices that it was lost, but not in one burst with it.
constexpr Clock::duration pauses[] = {20ms, 40ms, 100ms, 240ms};
constexpr Clock::duration next_try = 300ms;  // while nothing comes from the peer
constexpr std::size_t most_said = 512;       // of which a large pointer takes 64
constexpr std::size_t at_once = 12;          // messages that are repeated: a short queue of a slow line takes them

constexpr Clock::duration row_pauses[] = {60ms, 120ms, 240ms};  // until what took the copy before has passed
constexpr auto road_returns = 3min;                             // later the session is given up

constexpr auto relay_passes = 40s;        // after so long the peer has what a relay took, if it is heard
constexpr std::size_t most_passed = 500;  // as the peer would find older ones too old

constexpr auto quiet = 1s;  // a road that works is hardly ever silent for so long
constexpr auto question_pause = 200ms;
constexpr int most_questions = 30;
constexpr auto closed_after = 1500ms;  // silent for so long, a road lets nothing through
// Silent for so long though signs are asked for, it may have lost all copies of a message.
constexpr Clock::duration gap = 400ms, asked_again = 100ms;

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

// Whether a message makes an earlier one pointless or, if that came after it, wrong.
bool replaces(Channel channel, std::uint16_t kind, std::uint16_t earlier) {
    if (channel == Channel::input) return earlier < first_release || kind == earlier;
    if (channel == Channel::control) return kind == earlier && kind != stands_alone;
    return channel == Channel::cursor && kind != earlier;
}

}  // namespace

bool PathFollower::loses() const { return state_->socket && !state_->relay; }

bool PathFollower::send_surely(Channel channel, ByteView payload) {
    auto& state = *state_;
    if (payload.empty()) return false;
    if (!state.relay)
        std::erase_if(state.said, [&, kind = kind_of(channel, payload)](const State::Said& earlier) {
            if (earlier.in_row || earlier.channel != channel) return false;
            const bool gone = replaces(channel, kind, earlier.kind);
            const bool may_be_overtaken = channel == Channel::input && earlier.copies < 2;
            // Now or never: after the new one it would undo that.
            if ((gone && channel != Channel::cursor) || may_be_overtaken) state.dispatch(channel, earlier.datagram);
            return gone;
        });
    if (!state.seal(channel, payload)) return false;
    // A road that is away takes it when it is back, or the next one does.
    if (!state.dispatch(channel, state.sealed) && state.relay && !state.relay->lost()) return false;
    state.keep(channel, payload);
    return true;
}

bool PathFollower::State::road_closed() const { return socket && !relay && elapsed(heard) >= closed_after; }

// Over a closed road, more would only make what waits for it too old for the peer (proto::ReplayWindow).
bool PathFollower::State::holds_back(Channel channel) const {
    return road_closed() && std::ranges::count(said, channel, &Said::channel);
}

std::size_t PathFollower::repeated_room() const {
    const auto waits = [&](const State::Said& message) {
        return message.in_row && message.channel != Channel::sound && state_->heard <= message.first + row_pauses[0];
    };
    if (state_->road_closed() || std::ranges::any_of(state_->said, waits)) return 0;
    return std::min(blind_room(), at_once);
}

bool PathFollower::send_repeatedly(Channel channel, ByteView payload) {
    if (!send_blindly(channel, payload)) return false;
    state_->keep(channel, payload, true);
    return true;
}

// What was sealed last, until the peer must have it.
void PathFollower::State::keep(Channel channel, ByteView payload, bool in_row) {
    const auto now = Clock::now();
    const Said message{channel, kind_of(channel, payload), sealed, now, now, in_row};
    if (relay) return keep_passed(message);
    if (said.size() >= most_said) said.erase(said.begin());
    said.push_back(message);
    repeat();
}

void PathFollower::State::keep_passed(const Said& message) {
    const auto channel = message.channel;
    if (channel == Channel::input || channel == Channel::cursor || channel == Channel::sound) return;  // soon outdated
    while (!passed.empty() && (passed.size() == most_passed || elapsed(passed.front().first, heard) >= relay_passes))
        passed.pop_front();
    passed.push_back(message);
}

// A relay loses nothing until it ends.
bool PathFollower::State::hand_over(const Said& message) {
    if (!dispatch(message.channel, message.datagram)) return false;
    keep_passed(message);
    return true;
}

// On a new road, before anything else is said there. The peer drops what it has already.
void PathFollower::State::pass_again() {
    for (const auto& message : passed) dispatch(message.channel, message.datagram);
    if (relay) {
        std::erase_if(said, [this](const Said& message) { return hand_over(message); });
        return;
    }
    said.insert(said.begin(), passed.begin(), passed.end());
    passed.clear();
    say_lately_again();
    repeat();
}

// After a silence, on a new road, or when the peer was found elsewhere: the copies may all have been lost.
void PathFollower::State::say_lately_again() {
    for (auto& message : said) message.copies = 0;
}

void PathFollower::State::repeat() {
    if (!std::exchange(repeating, true)) spawn(loop, "repeats", repeat_said(shared_from_this()));
}

// Sends each message again until the peer must have it: all its copies went out, and it was heard since.
Task<> PathFollower::State::repeat_said(std::shared_ptr<State> state) {
    auto& said = state->said;
    const auto pauses_of = [](const Said& message) {
        return message.in_row ? std::span<const Clock::duration>(row_pauses) : pauses;
    };
    const auto due = [&](const Said& message) {
        const auto own = pauses_of(message);
        return message.last + (message.copies < own.size() ? own[message.copies] : next_try);
    };
    // Not all that waited at once, or a narrow road would lose the same ones each time: first what is due longest.
    const auto turn_until = [&](Instant now) {
        std::vector<Instant> times;
        for (const auto& message : said)
            if (due(message) <= now) times.push_back(due(message));
        if (times.size() <= at_once) return now;
        std::ranges::nth_element(times, times.begin() + at_once - 1);
        return times[at_once - 1];
    };
    for (bool others_wait = false; !said.empty();) {
        const auto next = due(*std::ranges::min_element(said, {}, due));
        // Others that come meanwhile may be due earlier.
        co_await pause_for(others_wait ? pauses[0] : std::min(elapsed(Clock::now(), next), pauses[0]));
        const auto now = Clock::now(), until = turn_until(now);
        others_wait = until < now;
        bool wants_sign = false;
        std::erase_if(said, [&](Said& message) {
            if (due(message) > until) return false;
            if (state->relay) {
                message.last = now;
                return state->hand_over(message);
            }
            if (message.copies >= pauses_of(message).size()) {
                const bool arrived = state->heard > message.last;
                // What was typed so long ago nobody expects any more.
                const bool typed = message.channel == Channel::input && message.kind < first_release;
                if (arrived || state->closed || typed || elapsed(message.first, now) >= road_returns) return true;
            }
            message.last = now;
            ++message.copies;
            state->dispatch(message.channel, message.datagram);
            if (message.channel == Channel::sound) return true;  // nobody hears it later
            wants_sign |= message.in_row || elapsed(state->heard, now) >= asked_again;
            return false;
        });
        if (wants_sign && state->socket) state->ask_for_sign();
    }
    state->repeating = false;
    if (state->closed) state->socket.reset();
}

std::size_t PathFollower::blind_room() const {
    return loses() && live() ? state_->blind.room(Clock::now()) : bulk_room();
}

double PathFollower::loss() const { return loses() ? state_->blind.loss() : 0; }

bool PathFollower::send_blindly(Channel channel, ByteView payload) {
    auto& state = *state_;
    if (!send_channel(channel, payload)) return false;
    if (!loses()) return true;
    if (const auto token = state.blind.sent(Clock::now()))
        for (const auto& target : state.peer.targets(Clock::now()))
            state.socket->send(target, encode_probe({Probe::challenge, *token, state.session_id}));
    return true;
}

void PathFollower::State::ask_for_sign() {
    for (const auto& target : peer.targets(Clock::now()))
        socket->send(target, encode_probe({Probe::probe, 0, session_id}));
}

void PathFollower::State::take_road() {
    road = Road::works;
    heard = Clock::now();
    pass_again();
}

// A searched road works as soon as the peer is heard over it: he may have found it first. One that had been given up
// for its silence goes on, unless another one was found meanwhile.
void PathFollower::State::note_heard() {
    if (road == Road::searched) {
        take_road();
        return spawn(loop, "PathLive", confirm_live());
    }
    if (elapsed(heard) >= gap) say_lately_again();
    heard = Clock::now();
    if (road == Road::silent) road = Road::works;
}

void PathFollower::State::watch_road() {
    const auto now = Clock::now();
    if (!socket || relay || road == Road::lost || elapsed(heard, now) < quiet) {
        unanswered = 0;
        return;
    }
    // A silent one may be back before another is found.
    if (elapsed(asked, now) < (road == Road::silent ? quiet : question_pause)) return;
    asked = now;
    if (road == Road::works && ++unanswered > most_questions) {
        road = Road::silent;
        return wake();
    }
    ask_for_sign();
    // Only what is sealed leads the peer to a new port of ours. On a channel that nobody uses it is nobody's work.
    constexpr Channel unused{};
    if (sealer && sealer->seal(unused, ByteArray<1>{}, sealed)) dispatch(unused, sealed);
}

}  // namespace qz::link
