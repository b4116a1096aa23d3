// Sessions with other PCs over the control server, as the specialist here asks for them; and how any session is ended
// at this PC.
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

// Ends the session for the person here (Client), or for the specialist (Admin), who may work on this very PC.
void hang_up(Host& host, std::string session, Role who);

// The desktop itself shows the person that somebody watches, and he has ended that there. For a clock of 500 ms.
void follow_dismissal(Host& host);

}  // namespace qz::host
