// Opens this product's own windows for the people who are logged on at this PC.
#pragma once
#include "platform/places.h"
#include "platform/window_identity.h"

namespace qz::lifecycle {

// Starts one of the installed desktop programs as `who`, in the session of that very logon: never for a later one, or
// for another user who sits there now. Worth another try when it fails with platform::no_memory or platform::in_use.
// `comes_back`: it opens as it stood when an installer closed it, without taking the keyboard from other windows.
Result<> launch_window_for(const platform::Path& image, const platform::WindowIdentity& who, bool comes_back = false);

// The window of the person at this PC.
bool has_client_window();  // whether one is installed
Result<> open_client_window();

}  // namespace qz::lifecycle
