// Opening a session with another PC of the local network.
//
//   auto dial = LanDial::start(loop, key, pc_name, target, events);
//   ... events: DialPending, then DialAnswered or DialFailed ...
//   auto session = dial->finish(std::move(answered));
#pragma once
#include "lan/session.h"

namespace qz::lan {

class LanDial {
public:
    static Result<LanDial> start(Loop& loop, const DeviceKey& key, std::string_view pc_name, const Endpoint& target,
                                 LanEvents events);
    LanDial(LanDial&&) noexcept = default;
    LanDial& operator=(LanDial&& other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~LanDial();  // gives up; the other PC is not told

    const std::string& session_id() const;
    const Endpoint& target() const;

    // The session that the other PC agreed to. Also sends it the check code.
    Result<LanSession> finish(DialAnswered answered);

private:
    struct State;
    explicit LanDial(std::shared_ptr<State> state) : state_(std::move(state)) {}
    std::shared_ptr<State> state_;
};

// What the specialist reads when the session opens: the trust note (trust.h) and what comes next.
std::string lan_outgoing_note(bool password_needed, std::string_view trust_note);

}  // namespace qz::lan
