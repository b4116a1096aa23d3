// The installer program: what "--install-service" starts.
#pragma once
#include <string>
#include <vector>

#include "lifecycle/install/transaction.h"

namespace qz::install {

// While somebody works over the old service, or another installer is at work. Later it may well succeed.
inline constexpr int exit_busy = 75;

// The exit code of the program. Whoever started it learns from its report (lifecycle/install_report.h) what went wrong;
// what it says in a terminal goes through `translate`.
int run_installer(const std::vector<std::string>& arguments, const Carried& carried,
                  std::string (*translate)(std::string_view));

}  // namespace qz::install
