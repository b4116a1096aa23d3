// Two PCs, each with its own service program and display, and one of the roads between them.
#pragma once
#include <fmt/format.h>

#include "support/servers.h"
#include "support/service.h"

namespace qz::test {

enum class Road { lan, direct, relay };

// The texts of notices and problems, also of those about one session.
inline bool says(const ServiceEvent& event, std::string_view text) {
    if (const auto* scoped = std::get_if<event::Scoped>(&event)) return says(*scoped->event, text);
    const auto* notice = std::get_if<event::Notice>(&event);
    const auto* problem = std::get_if<event::Problem>(&event);
    return (notice && notice->text.contains(text)) || (problem && problem->text.contains(text));
}
inline bool told(Window& window, std::string_view text) {
    return window.wait([&](const ServiceEvent& event) { return says(event, text); }).has_value();
}

class TwoServices {
public:
    explicit TwoServices(Road road, int width = 800, int height = 600)
        : road_(road),
          servers_(road == Road::lan ? nullptr : std::make_unique<Servers>()),
          forced_("QZ_FORCE_RELAY", road == Road::relay ? std::optional<std::string>("1") : std::nullopt),
          pc(control(), width, height),
          specialist(control()) {}

    // What the specialist dials.
    std::string address() const { return road_ == Road::lan ? fmt::format("127.0.0.1:{}", pc.lan_port) : pc.number(); }
    const Servers& servers() const { return *servers_; }

private:
    std::string control() const { return servers_ ? servers_->control() : "127.0.0.1:1"; }

    const Road road_;
    std::unique_ptr<Servers> servers_;
    ScratchVariable forced_;

public:
    Service pc, specialist;
    std::unique_ptr<Window> person = pc.window(WindowRole::Client), admin = specialist.window(WindowRole::Admin);

    void set_password(const std::string& password) {
        person->send(command::SetAccessPassword{SecretText(password)});
        if (!told(*person, "Пароль доступа задан")) throw std::runtime_error("no access password");
    }
    // Dials; the PC wants its password then.
    event::SeatStatus dial() {
        admin->send(command::Connect{address()});
        auto open = admin->wait<event::SeatStatus>([](const auto& status) { return status.needs_password; });
        if (!open) throw std::runtime_error("no session");
        return std::move(*open);
    }
};

}  // namespace qz::test
