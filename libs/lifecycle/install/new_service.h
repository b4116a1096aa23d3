// Registering the service program that was just put in its place, starting it, and taking that back.
#pragma once
#include "lifecycle/install/old_service.h"

namespace qz::install {

// Under today's name, and under no other.
Result<> register_service(Services& pc, const platform::Path& image, const std::optional<OldService>& old);

// Until this very program runs and can be asked for room. More can't be waited for: its host starts when the installer
// lets go of the install lock.
Result<> start_service(Services& pc, const platform::Path& image);

// So that nothing starts it again. Nobody can be working over it yet, so one that doesn't stop is killed. After a
// failure nothing is known about it.
Result<> stop_new_service(Services& pc);

// Everything as `old` had it, and running if it is wanted. Without an old one no registration stays.
Result<> restore_old_service(Services& pc, const std::optional<OldService>& old);

}  // namespace qz::install
