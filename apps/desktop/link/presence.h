// Whether the service of this PC is there.
#pragma once
#include <optional>
#include <string>

namespace qz::desktop {

// Starts it where it can be started: the registered service, or the program beside this one when none is registered.
// What stands in the way, for the person.
std::optional<std::string> make_sure_service_runs();

// What the service's log ends with, when that is a fresh failure.
std::optional<std::string> recent_service_problem();

}  // namespace qz::desktop
