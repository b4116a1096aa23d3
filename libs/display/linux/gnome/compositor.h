// A GNOME desktop on Wayland. Its compositor alone draws the screen, and tells programs of the person's session over
// their bus what is on it.
#pragma once
#include <string>
#include <vector>

#include "base/result.h"
#include "display/display.h"
#include "platform/linux/system_bus.h"

namespace qz::platform::gnome {

using logind::Bus, logind::Message;

// Whether the display that the environment names is a guest of such a desktop, and this PC has what it takes to see it.
bool draws_the_screen();

Bus connect();                 // null when there is no such bus
bool has_compositor(sd_bus*);  // now

struct Output {
    std::string connector;  // as "HDMI-1"; the compositor's name for it
    Rect area;              // on the whole desktop, as the guest display has it
    double density = 1;     // its own pixels for one of those, where the person has a scale with a fraction
    bool only = false;      // no other monitor is connected, even one that is switched off
};
std::vector<Output> outputs(sd_bus* bus);
std::vector<Output> outputs();

// Calls a method of an object; an error holds what the compositor says.
template <class... Arguments>
Result<Message> call(sd_bus* bus, const char* service, const std::string& path, const char* interface,
                     const char* method, const char* types = "", Arguments... arguments) {
    sd_bus_error error = SD_BUS_ERROR_NULL;
    sd_bus_message* answer = nullptr;
    const int done =
        sd_bus_call_method(bus, service, path.c_str(), interface, method, &error, &answer, types, arguments...);
    const Error failure{error.message ? error.message : "", -done};
    sd_bus_error_free(&error);
    if (done < 0) return std::unexpected(failure);
    return Message(answer);
}

}  // namespace qz::platform::gnome
