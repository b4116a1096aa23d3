// A direct road loses a message now and then, and sometimes ends without a word.
#include <algorithm>

#include "diag/tasks.h"
#include "link/path_state.h"

namespace qz::link {
namespace {

using proto::Channel;

constexpr std::size_t most_said = 512;            // of which a large pointer takes 64
constexpr std::size_t at_once = 12;               // messages that are repeated: a short queue of a slow line takes them
constexpr Clock::duration repeats_within = 20ms;  // others that come meanwhile may be due earlier
constexpr auto gap = 400ms;                       // silent for so long, a road may have lost all copies of a message

constexpr auto quiet = 1s;  // a road that works is hardly ever silent for so long
constexpr auto question_pause = 200ms;
constexpr int most_questions = 30;
constexpr auto closed_after = 1500ms;  // silent for so long, a road lets nothing through

}  // namespace

bool PathFollower::loses() const { return state_->socket != nullptr; }

bool PathFollower::send_surely(Channel channel, ByteView payload) {
    auto& state = *state_;
    if (!state.seal(channel, payload)) return false;
    Said message(channel, payload, state.sealed);
    const auto replaced = [&](const Said& earlier) { return earlier.channel == channel && message.replaces(earlier); };
    for (auto& earlier : state.said) {
        if (earlier.channel != channel || earlier.by_relay || channel == Channel::cursor) continue;
        const bool may_be_overtaken = channel == Channel::input && earlier.times < 3;
        // Now or never: after the new one it would undo that.
        if (replaced(earlier) || may_be_overtaken) state.say(earlier);
    }
    std::erase_if(state.said, replaced);
    // A road that is away takes it when it is back, or the next one does.
    if (!state.others_first(channel) && !state.say(message) && state.relay && !state.relay->lost()) return false;
    state.keep(std::move(message));
    return true;
}

bool PathFollower::send_repeatedly(Channel channel, ByteView payload) {
    if (!send_blindly(channel, payload)) return false;
    Said piece(channel, payload, state_->sealed, true);
    piece.by_relay = !loses();
    piece.times = 1;
    state_->keep(std::move(piece));
    return true;
}

std::size_t PathFollower::repeated_room() const {
    const auto holds_up = [&](const Said& message) { return message.holds_up_row(state_->heard); };
    if (state_->road_closed() || std::ranges::any_of(state_->said, holds_up)) return 0;
    return std::min(blind_room(), at_once);
}

// After many later ones the peer would find them too old (proto::ReplayWindow).
bool PathFollower::State::others_first(Channel channel) const {
    const bool closed = road_closed();
    return socket && std::ranges::any_of(said, [&](const Said& message) {
               return message.channel == channel && (closed || !message.times);
           });
}

bool PathFollower::State::say(Said& message) {
    message.last = Clock::now();
    const bool sent = dispatch(message.channel, message.datagram);
    message.by_relay = sent && relay;
    message.times += sent;
    return sent;
}

void PathFollower::State::keep(Said message) {
    drop_needless();
    if (said.size() >= most_said) said.erase(said.begin());
    said.push_back(std::move(message));
    repeat();
}

void PathFollower::State::drop_needless() {
    std::erase_if(said, [this](const Said& message) { return message.needless(heard, closed); });
}

void PathFollower::State::repeat() {
    if (!std::exchange(repeating, true)) spawn(loop, "repeats", repeat_said(shared_from_this()));
}

Task<> PathFollower::State::repeat_said(std::shared_ptr<State> state) {
    for (;;) {
        const auto next = std::ranges::min_element(state->said, {}, &Said::due);
        if (next == state->said.end() || next->by_relay) break;
        const auto rest = elapsed(Clock::now(), next->due());  // none when more are due than go at once
        co_await pause_for(rest > 0s ? std::min(rest, repeats_within) : repeats_within);
        state->say_due();
    }
    state->repeating = false;
    if (state->closed) state->socket.reset();
}

// The first ones first: the peer would find them too old after many others (proto::ReplayWindow).
void PathFollower::State::say_due() {
    drop_needless();
    bool wants_sign = false;
    std::size_t room = relay ? said.size() : at_once;  // a relay takes all in their order
    for (auto& message : said) {
        if (message.due() > Clock::now()) continue;
        if (!room--) break;
        say(message);
        wants_sign |= elapsed(heard) >= message.manner->asks_after;
    }
    if (wants_sign && socket) ask_for_sign();
}

bool PathFollower::State::road_closed() const { return socket && elapsed(heard) >= closed_after; }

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

// What may have been lost goes first; the peer drops what it has already.
void PathFollower::State::take_road() {
    road = Road::works;
    drop_needless();
    for (auto& message : said) {
        message.by_relay = false;
        message.times = 0;
    }
    heard = Clock::now();
    say_due();
    repeat();
}

// A searched road works as soon as the peer is heard over it: he may have found it first. One that had been given up
// for its silence goes on, unless another one was found meanwhile.
void PathFollower::State::note_heard(bool elsewhere) {
    if (road == Road::searched) {
        take_road();
        return spawn(loop, "PathLive", confirm_live());
    }
    const bool all_may_be_lost = elsewhere || elapsed(heard) >= gap;
    heard = Clock::now();
    if (road == Road::silent) road = Road::works;
    if (!all_may_be_lost) return;
    for (auto& message : said) message.times = 0;
    say_due();
}

void PathFollower::State::watch_road() {
    const auto now = Clock::now();
    if (!socket || road == Road::lost || elapsed(heard, now) < quiet) {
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
