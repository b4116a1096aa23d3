// The system's message bus, and what logind tells there about the people at this PC.
#pragma once
#include <systemd/sd-bus.h>

#include <memory>
#include <string>

namespace qz::platform::logind {

struct CloseBus {
    void operator()(sd_bus* bus) const { sd_bus_flush_close_unref(bus); }
};
struct FreeMessage {
    void operator()(sd_bus_message* message) const { sd_bus_message_unref(message); }
};
using Bus = std::unique_ptr<sd_bus, CloseBus>;
using Message = std::unique_ptr<sd_bus_message, FreeMessage>;

inline constexpr auto name = "org.freedesktop.login1", root = "/org/freedesktop/login1";
inline constexpr auto manager = "org.freedesktop.login1.Manager", of_session = "org.freedesktop.login1.Session";

Bus connect(int (*open)(sd_bus**) = sd_bus_open_system);  // null when there is no such bus

struct Session {
    std::string id, path;  // empty: none

    std::string text(sd_bus* bus, const char* property) const;
    template <class T>
    T value(sd_bus* bus, const char* property, char type) const {
        T value{};
        sd_bus_get_property_trivial(bus, name, path.c_str(), of_session, property, nullptr, type, &value);
        return value;
    }
    // Of a person, and not the sign-in screen's.
    bool of_person(sd_bus* bus) const { return text(bus, "Class") == "user"; }
};
Session session_at_the_screen(sd_bus* bus);

}  // namespace qz::platform::logind
