// Two PCs that run the service program, a session between them, and the people in front of them.
#pragma once
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "support/service.h"

namespace qz::test {

// Waits for what a running program does by itself.
bool soon(const auto& condition, std::chrono::duration<double> limit = std::chrono::seconds(20)) {
    for (const auto end = std::chrono::steady_clock::now() + limit; std::chrono::steady_clock::now() < end;
         std::this_thread::sleep_for(std::chrono::milliseconds(20)))
        if (condition()) return true;
    return false;
}

// The texts of notices and problems, also of those about one session.
inline std::string_view text_of(const ServiceEvent& event) {
    if (const auto* scoped = std::get_if<event::Scoped>(&event)) return text_of(*scoped->event);
    if (const auto* notice = std::get_if<event::Notice>(&event)) return notice->text;
    if (const auto* problem = std::get_if<event::Problem>(&event)) return problem->text;
    return {};
}
inline bool told(Window& window, std::string_view text,
                 std::chrono::duration<double> limit = std::chrono::seconds(20)) {
    return window.wait([&](const ServiceEvent& event) { return text_of(event).contains(text); }, limit).has_value();
}

struct TwoServices : testing::Test {
    Service pc, specialist;
    std::unique_ptr<Window> person = pc.window(WindowRole::Client), admin = specialist.window(WindowRole::Admin);

    TwoServices() = default;
    explicit TwoServices(const std::string& control) : pc(control), specialist(control) {}

    // The person lets in who knows it. Returns the PC's number, which it has from a control server.
    std::string set_password(const std::string& password) {
        person->send(command::SetAccessPassword{SecretText(password)});
        const auto set = person->wait<event::Notice>(
            [](const auto& notice) { return notice.text.contains("Пароль доступа задан"); });
        constexpr std::string_view number = "Номер: ";
        const auto text = set ? set->text.substr(set->text.find(number) + number.size()) : "";
        return text.substr(0, text.find('\n'));
    }
    // The specialist comes to work on the PC, by its number or over the local network.
    void connect(bool by_number = false) {
        auto number = set_password("open sesame");
        std::erase(number, ' ');
        admin->send(command::Connect{by_number ? number : fmt::format("127.0.0.1:{}", pc.lan_port)});
        const auto open = admin->wait<event::SeatStatus>([](const auto& status) { return status.needs_password; });
        ASSERT_TRUE(open);
        session = open->session;
        admin->send(command::Access{session, SecretText("open sesame")});
        ASSERT_TRUE(admin->wait_picture());
    }
    std::string session;
};

}  // namespace qz::test
