// One installation from its first check to its end: clean, or over whatever there is. Killed at any moment it can be
// started again; what it can't finish it takes back.
#pragma once
#include "lifecycle/install/initial_window.h"
#include "lifecycle/install/services.h"
#include "lifecycle/install/transaction.h"

namespace qz::install {

struct Request {
    const Carried& carried;
    std::optional<InitialWindow> window;             // that waits for the end
    std::optional<records::WindowTarget> initiator;  // to open in the end; an update names it
    bool may_replace_trust = false;
};

Result<> install(Services& pc, const Request& request);

}  // namespace qz::install
