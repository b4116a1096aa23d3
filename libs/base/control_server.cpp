#include "base/control_server.h"

#include "base/text.h"

namespace qz {

ControlServer built_in_control_server() { return read_control_server("control = localhost:47220\nname = localhost\n"); }

ControlServer read_control_server(std::string_view text) {
    ControlServer server;
    while (!text.empty()) {
        const auto line = trim(next_line(text));
        const auto equals = line.find('=');
        if (line.starts_with('#') || equals == line.npos) continue;
        const auto key = trim(line.substr(0, equals)), value = trim(line.substr(equals + 1));
        if (value.empty()) continue;
        if (key == "control") server.address = value;
        if (key == "name") server.name = value;
    }
    return server;
}

}  // namespace qz
