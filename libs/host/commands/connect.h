// Sessions with other PCs over the control server, as the specialist here asks for them.
#pragma once
#include "host/host.h"

namespace qz::host {

// Whom to reach: a PC by its number, or whoever gave out an invitation.
struct Called {
    std::string number;
    SecretText invitation;
    std::optional<std::uint8_t> screen;  // to show first
};

// Asks the control server for the session and tells the specialist what came of it. Stops waiting for the answer when
// the attempt is cancelled; a session that the server then opens is ended again.
Task<> connect_over_server(Host& host, Called called, std::shared_ptr<LocalAttempt> attempt);

}  // namespace qz::host
