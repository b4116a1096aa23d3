#pragma once
#include <string>
#include <vector>

namespace qz::desktop {

// Of this PC's addresses, the one that a specialist most probably reaches comes first: home and office networks before
// others, then those that virtual machines and missing routers bring.
std::vector<std::string> likely_first(const std::vector<std::string>& addresses);

}  // namespace qz::desktop
