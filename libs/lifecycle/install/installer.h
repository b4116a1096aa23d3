// The installer program: what "--install-service" starts.
#pragma once
#include <string>
#include <vector>

#include "lifecycle/install/transaction.h"

namespace qz::install {

// The exit code of the program. Whoever started it learns from its report (lifecycle/install_report.h) what went wrong.
int run_installer(const std::vector<std::string>& arguments, const Carried& carried);

}  // namespace qz::install
