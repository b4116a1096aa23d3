// Keeps others who use this PC out of the window's settings. The service knows nothing of it.
#pragma once
#include <string_view>

#include "base/result.h"

namespace qz::desktop {

bool has_master_password();  // also when its file can't be read

// These take some 50 ms, and fail with the text for the person.
bool is_master_password(std::string_view text);
Result<> set_master_password(std::string_view text);
Result<> remove_master_password(std::string_view current);

}  // namespace qz::desktop
