// Commands to the peer of a session, and what a peer's power commands do here.
#pragma once
#include "host/host.h"
#include "platform/power.h"

namespace qz::host {

// For answers that a peer waits for, be there a path or not: they go through the control server, where nothing gets
// lost. Without it they take the path. False when there is neither.
bool send_control_early(Host& host, Seat& seat, const proto::ControlMessage& message);

// Has the PC of the session that the specialist looks at locked, signed out or switched off. `scope`: of the command.
void send_power(Host& host, const std::optional<std::string>& scope, const proto::ControlMessage& message,
                std::string_view confirmation);

// What the peer asked for, on this PC. Never done without an access password: after a restart nobody could come back.
void run_power(Host& host, Seat& seat, platform::PowerAction action);
void refuse_safe_mode(Host& host, Seat& seat);
std::string kill_process(std::uint32_t pid);  // the answer, for both ends

}  // namespace qz::host
