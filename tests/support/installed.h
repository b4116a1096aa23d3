// A PC with the service installed as on a user's: in the usual folders, started at boot by root, with two people.
#pragma once
#include "platform/service_manager.h"
#include "support/logind.h"
#include "support/machine.h"
#include "support/road.h"

namespace qz::test {

class Installed : public Machine {
public:
    Installed() {
        const auto programs = platform::own_image().parent_path();
        std::map<std::string, std::string> trusted;
        for (const auto* file : {"control.cert.der", "relay.cert.der", "server.ed25519.pub"})
            trusted[file] = as_text(trust_file(file));
        visit([&] {
            // Without the real window, which would open over what these people have on their displays.
            std::filesystem::create_directories("/opt/Q-Zandrel/window");
            for (const std::string name :
                 {"q-service", "q-service-manager", "q-clipboard-keeper", "window/q-zandrel-client"}) {
                const auto place = "/opt/Q-Zandrel/" + name;
                write_text(place, "");
                must(mount((programs / name).c_str(), place.c_str(), nullptr, MS_BIND, nullptr));
            }
            for (const auto& [file, content] : trusted) write_text("/var/lib/Q-Zandrel/" + file, content);
            const ScratchVariable root("QZ_PLATFORM_ROOT", std::nullopt);
            must(!platform::create_service("QService",
                                           {.command = "\"/opt/Q-Zandrel/q-service\"", .restart_after = {100}}));
        });
        manager_ = start({"PATH=/usr/sbin:/usr/bin:/sbin:/bin", "QZ_CONTROL_ADDR=127.0.0.1:1",
                          fmt::format("QZ_LAN_PORT={}", lan_port),
                          fmt::format("DBUS_SYSTEM_BUS_ADDRESS={}", getenv("DBUS_SYSTEM_BUS_ADDRESS"))},
                         "/opt/Q-Zandrel/q-service-manager");
    }
    ~Installed() {
        ::kill(pid_t(manager_->id()), SIGTERM);
        manager_->wait(20s);
        if (testing::Test::HasFailure()) std::cerr << "the service's log:\n" << log();
    }

    // A person's program with these lines (window_main.cpp). It has to find the service of the PC by itself.
    bool run_window(std::uint32_t user, const std::string& lines) const {
        auto window = start({}, "/opt/Q-Zandrel/window/q-zandrel-client <<end\nwait Ready\n" + lines + "end\n", user);
        return window.wait(20s) && window.exit_code() == 0;
    }

    std::string address() const { return fmt::format("127.0.0.1:{}", lan_port); }

private:
    const std::uint16_t lan_port = free_port();
    std::optional<platform::Child> manager_;
};

}  // namespace qz::test
