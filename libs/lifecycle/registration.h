// Which registered services and running programs belong to this installation.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "platform/files.h"
#include "platform/service_manager.h"

namespace qz::lifecycle {

using platform::Path;

// Also the name of an image that an uninstall has put aside until the next start of the PC.
bool service_image_name(std::string_view file_name);
bool ours_path(const Path& image, const Path& install_dir);

// The program in a service's command line, with or without quotes and arguments.
Path service_binary_path(std::string_view command);
// The path when the command line is nothing but one in quotes.
std::optional<Path> exact_quoted_image(std::string_view command);

// The image of a service that is ours and may be removed or restored, or why it isn't.
Result<Path> classify_registration(const platform::ServiceConfig& registration, const Path& install_dir);

// Which service program this PC has, as far as its registration and the file tell.
struct ServiceState {
    enum Kind { not_registered, older_program, current, unknown } kind;
    std::string version = {};  // of a current one
    bool operator==(const ServiceState&) const = default;
};
ServiceState service_state();

// Today's registration, with a program of today. True also when that can't be found out, and in a trial's state folder,
// which needs none: nobody shall install over a service that may be there.
bool service_installed();
// The registered program, under whichever of our names; nothing when there is none. Fails with the text for the user.
Result<std::optional<Path>> registered_program();

// Whether a failure says that there is no such registration, or soon won't be.
bool is_gone(const Error& error);
bool is_stopped(const platform::ServiceStatus& status);

// Waits until there is none under our names, for up to 15 s each.
Result<> confirm_unregistered();

}  // namespace qz::lifecycle
