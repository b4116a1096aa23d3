// The installed service manager, which starts with the PC: as a unit of systemd where there is one.
#pragma once
#include <string>
#include <vector>

#include "base/result.h"

namespace qz::lifecycle {

inline constexpr char manager_unit[] = "q-zandrel";

// False in a machine folder of one's own (QZ_PLATFORM_ROOT): nothing in there may touch the PC itself.
bool has_systemd();
Result<> systemctl(std::vector<std::string> arguments);
bool pc_goes_off();  // and starts nothing any more

// When the services end, so does all that runs in their terminals: perhaps this program too. It goes on as the same
// command in a unit of its own, which also lives on when its caller ends. Comes back only there, and without systemd.
void leave_the_services(std::vector<std::string> arguments);

// Makes sure that it runs, and starts with the PC. One whose file has been replaced is started anew, and with it all
// services. `on_trial`: should it crash again and again, the release is taken back. Blocks.
Result<> run_service_manager(bool on_trial);

// Ends it for good, and with it all services. Blocks.
Result<> end_service_manager();

}  // namespace qz::lifecycle
