// The installer that an update has started.
#pragma once
#include <functional>

#include "base/loop.h"
#include "lifecycle/installation_gate.h"
#include "platform/processes.h"

namespace qz::updates {

struct Installer {
    platform::Child process;
    std::uint64_t attempt;                // of the gate
    std::function<std::string()> reason;  // what it says about its failure; may be empty
};
// Until the installer has ended, at most 20 minutes. One that does its work ends this service first, so whatever comes
// out here is a failure; `tell` gets it for the people here. The gate lets others in only once it has surely ended.
Task<> watch_installer(lifecycle::InstallationGate& gate, Installer installer, std::function<void(std::string)> tell);

}  // namespace qz::updates
