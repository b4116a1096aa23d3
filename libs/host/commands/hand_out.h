// Leads the sessions of a file that is handed out (seats/hand_out.h).
#pragma once
#include "host/seats/host.h"

namespace qz::host {

// A push of the control server about the session of a target.
Task<> lead_target(Host& host, std::string session, proto::Wire push);
// The second-factor code for the target that asked first; false when none waits for one.
bool send_code(Host& host, const SecretText& code);

}  // namespace qz::host
