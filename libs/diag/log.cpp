#include "diag/log.h"

#include <cstdio>

namespace qz {

void write_log(std::string_view text) { fmt::print(stderr, "{}\n", text); }

}  // namespace qz
