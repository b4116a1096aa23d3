// Updates of the desktop programs, as far as they concern the host: what the people there are told, and the installer
// that an update has started.
#pragma once
#include <functional>

#include "base/loop.h"
#include "channel/eye.h"
#include "lifecycle/installation_gate.h"
#include "platform/processes.h"

namespace qz::host {

struct Host;

event::UpdateNotice nothing_new(Role program);

struct Installer {
    platform::Child process;
    Role program;                         // that it installs
    std::uint64_t attempt;                // of the gate
    std::function<std::string()> reason;  // what it says about its failure; may be empty
};
// Until the installer has ended, at most 20 minutes. One that does its work ends this service first, so whatever comes
// out here is a failure. The gate lets others in only once it has surely ended.
Task<> watch_installer(Host& host, lifecycle::InstallationGate& gate, Installer installer);

}  // namespace qz::host
