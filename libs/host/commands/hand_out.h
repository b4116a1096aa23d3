// Leads the sessions of a file that is handed out (seats/hand_out_state.h).
#pragma once
#include "host/host.h"

namespace qz::host {

// A push of the control server about the session of a target.
Task<> lead_target(Host& host, std::string session, proto::Wire push);
// The server knows its session no longer.
void target_forgotten(Host& host, std::string_view session);
// The user's second-factor code for the target that asked first; false when none of his waits for one.
bool send_code(Host& host, std::uint32_t user, const SecretText& code);

}  // namespace qz::host
