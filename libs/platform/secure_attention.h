// Ctrl+Alt+Del as a request to the system itself, which no program can fake or catch.
#pragma once
#include "base/result.h"

namespace qz::platform {

// Whether the system has such a thing; QZ_SECURE_ATTENTION "0" makes this one of those PCs that don't.
bool has_secure_attention();
// Linux has none either: the request is recorded as the registry value "SecureAttention" "Asked" and counts as done.
Result<> raise_secure_attention();

}  // namespace qz::platform
