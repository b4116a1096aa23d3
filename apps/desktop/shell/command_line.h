// What the program is started for.
#pragma once
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/places.h"

namespace qz::desktop {

struct Start {
    enum class As { window, installer, import_settings, export_settings, failed_removal } as = As::window;
    platform::Path settings;  // the file to take them from, or to write them to
    bool hidden = false;      // only the tray icon
    std::string failure;      // why the product could not be removed
};

// Without the program's name. Words that it doesn't know mean nothing.
Result<Start> read_command_line(const std::vector<std::string>& words);

}  // namespace qz::desktop
