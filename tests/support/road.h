// Two PCs, each with its own service program and display, and one of the roads between them.
#pragma once
#include <fmt/format.h>

#include "support/door.h"
#include "support/programs.h"
#include "support/servers.h"
#include "support/service.h"
#include "support/soon.h"

namespace qz::test {

enum class Road { lan, direct, relay };

inline bool told(Window& window, std::string_view text) {
    return window.wait([&](const ServiceEvent& event) { return text_of(event).contains(text); }).has_value();
}

// Whether the specialist comes to see the colour in the middle of the other screen.
inline bool sees(Window& admin, std::uint32_t colour, Clock::duration limit = 20s) {
    const auto is_seen = [&] {
        const auto picture = admin.wait_picture(1s);
        if (!picture) return false;
        const std::size_t middle = picture->height / 2 * picture->width + picture->width / 2;
        const auto seen = load_le<std::uint32_t>(picture->pixels->data() + 4 * middle);
        return std::ranges::all_of(std::array{0, 8, 16}, [&](int shift) {
            return std::abs(int(seen >> shift & 255) - int(colour >> shift & 255)) <= 24;
        });
    };
    return soon(is_seen, limit);
}

// Dials a PC that wants its access password.
inline event::SeatStatus dial(Window& admin, const std::string& address) {
    admin.send(command::Connect{address});
    auto open = admin.wait<event::SeatStatus>([](const auto& status) { return status.needs_password; });
    if (!open) throw std::runtime_error("no session");
    return std::move(*open);
}
// The specialist comes to work on a PC whose access password is "open sesame". Returns the session.
inline std::string enter(Window& admin, const std::string& address) {
    const auto session = dial(admin, address).session;
    admin.send(command::Access{session, SecretText("open sesame")});
    if (!admin.wait_picture()) throw std::runtime_error("no picture");
    return session;
}

// Copies a text until it arrives: a copy counts once the session has looked at the clipboard.
inline bool text_passes(platform::Clipboard& from, platform::Clipboard& to, const std::string& text) {
    return soon([&] {
        return from.write({.text = text}, from.change(), [] { return true; }) == platform::Clipboard::Write::done &&
               soon([&] { return to.change() && to.text(1 << 20) == text; }, 2s);
    });
}

class TwoServices {
public:
    // With `networks` each PC lives in its own. The server is in the first. `display`: the PC's, if it is there
    // already.
    explicit TwoServices(Road road = Road::lan, int width = 800, int height = 600, const Network* networks = nullptr,
                         const std::string& display = {})
        : road_(road),
          networks_(networks),
          servers_(road == Road::lan ? nullptr : std::make_unique<Servers>(networks)),
          doors_(networks && servers_
                     ? std::make_unique<Doors>(networks, std::initializer_list<std::uint16_t>{servers_->control_port(),
                                                                                              servers_->relay_port()})
                     : nullptr),
          forced_("QZ_FORCE_RELAY", road == Road::relay ? std::optional<std::string>("1") : std::nullopt),
          pc(networks, control(), width, height, false, display),
          specialist(networks ? networks + 1 : nullptr, control()) {}

    // What the specialist dials.
    std::string address() const {
        if (road_ == Road::lan && networks_) return "10.77.0.1";
        return road_ == Road::lan ? fmt::format("127.0.0.1:{}", pc.lan_port) : pc.number();
    }
    const Servers& servers() const { return *servers_; }

private:
    std::string control() const { return servers_ ? servers_->control() : "127.0.0.1:1"; }

    const Road road_;
    const Network* const networks_;
    std::unique_ptr<Servers> servers_;
    std::unique_ptr<Doors> doors_;
    ScratchVariable forced_;

public:
    Service pc, specialist;
    std::unique_ptr<Window> person = pc.window(Role::Client), admin = specialist.window(Role::Admin);

    void set_password(const std::string& password) {
        person->send(command::SetAccessPassword{SecretText(password)});
        if (!told(*person, "Пароль доступа задан")) throw std::runtime_error("no access password");
    }
    event::SeatStatus dial() { return test::dial(*admin, address()); }
    std::string connect() {
        set_password("open sesame");
        return enter(*admin, address());
    }
};

}  // namespace qz::test
