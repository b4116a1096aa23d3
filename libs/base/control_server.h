// The control server that this build knows.
#pragma once
#include <string>
#include <string_view>

namespace qz {

struct ControlServer {
    std::string address, name;  // "host:port"; empty: not named
    bool operator==(const ControlServer&) const = default;
};

ControlServer built_in_control_server();
// From "control = ..." and "name = ..." lines.
ControlServer read_control_server(std::string_view text);

}  // namespace qz
