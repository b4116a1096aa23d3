#include "platform/linux/system_bus.h"

#include <stdlib.h>

namespace qz::platform::logind {

Bus connect(int (*open)(sd_bus**)) {
    constexpr std::uint64_t answer_limit = 5'000'000;  // µs
    sd_bus* opened = nullptr;
    if (open(&opened) < 0) return nullptr;
    sd_bus_set_method_call_timeout(opened, answer_limit);
    return Bus(opened);
}

std::string Session::text(sd_bus* bus, const char* property) const {
    char* value = nullptr;
    sd_bus_get_property_string(bus, name, path.c_str(), of_session, property, nullptr, &value);
    const std::unique_ptr<char, decltype(&free)> owned(value, free);
    return value ? value : "";
}

Session session_at_the_screen(sd_bus* bus) {
    sd_bus_message* answer = nullptr;
    sd_bus_get_property(bus, name, "/org/freedesktop/login1/seat/seat0", "org.freedesktop.login1.Seat", "ActiveSession",
                        nullptr, &answer, "(so)");
    const Message owned(answer);
    const char *id = "", *path = "";
    if (answer) sd_bus_message_read(answer, "(so)", &id, &path);
    return {id, path};
}

}  // namespace qz::platform::logind
