// Takes the settings of this PC's service into a file, and brings those of a file to the service.
#pragma once
#include "channel/commands.h"
#include "channel/endpoint.h"
#include "desktop/link/settings_file.h"
#include "desktop/link/window_state.h"

namespace qz::desktop {

// All of them, as the service told them last; autorun is the person's own affair.
FileSettings settings_of(const WindowState& state, bool autorun);

Result<> save_settings(const platform::Path& file, const FileSettings& settings);

// What the service must be told so that it takes over the settings of a file; fails when a specialist with the password
// would have no right left.
Result<std::vector<ClientCommand>> commands_for(const FileSettings& settings, const WindowState& state);
// Those that it doesn't have.
FileSettings missing(const WindowState& state, const FileSettings& settings);

// Both talk to the service by themselves, for at most 20 s, and fail with the text for the person.
Result<WindowState> ask_for_settings(const Endpoint& service);
Result<> apply_settings(const Endpoint& service, const FileSettings& settings);

// Runs of the program without a window: write the settings into a file, and take them from one. The exit code.
int export_settings(const platform::Path& file);
int import_settings(const platform::Path& file);

}  // namespace qz::desktop
