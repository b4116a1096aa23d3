// The service that an installation finds: what it is, and how it is stopped without anybody losing his session.
#pragma once
#include <optional>
#include <string>

#include "lifecycle/install/services.h"

namespace qz::install {

struct OldService {
    std::string name;
    platform::ServiceConfig config;
    std::uint32_t process = 0;  // held; 0 when it is stopped
    bool is_wanted = false;     // it ran, and has to again if the installation is undone
};

// Both fail when something is registered under our names that must not be touched, and when the one that stays can't be
// told from the others.

// Fails also while somebody works over it, and changes nothing. Asked before anything is written for the installation;
// stop_old_service asks once more.
Result<> check_free(Services& pc);

// Nothing when there is none. Stopped ones beside it, which earlier versions left, are taken away.
// `was_interrupted`: the last installation, which may have stopped it.
Result<std::optional<OldService>> find_old_service(Services& pc, bool was_interrupted);

// Fails at once and leaves it running while somebody works over it. Its helpers end with it.
Result<> stop_old_service(Services& pc, const OldService& old);

// After such a failure: nobody noticed anything. Otherwise it has ended and must be started again.
bool still_runs(Services& pc, const OldService& old);

// For one that nobody works over and that doesn't end by itself.
Result<> kill_service(Services& pc, std::uint32_t process);

// Of a service that has ended: they do so too, or are killed.
void end_helpers(Services& pc, const std::vector<std::uint32_t>& helpers);

}  // namespace qz::install
