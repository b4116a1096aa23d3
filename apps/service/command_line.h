// What a start of the service program is for.
#pragma once
#include <span>
#include <string>

namespace q_service {

enum class Mode {
    service,           // under the service manager
    console,           // the same work without one
    desktop_helper,    // `value`: the service's address
    clipboard_helper,  // the same
    install,           // refused
    remove,            // takes the product off this PC; `quiet`: says nothing when it is done
};

struct Command {
    Mode mode = Mode::service;
    std::string value;
    bool quiet = false;
    bool operator==(const Command&) const = default;
};

// `arguments` without the program's name.
Command choose(std::span<const std::string> arguments);

// The name that keeps a second console host away from the same state folder.
std::string console_name(std::string state_folder);

}  // namespace q_service
