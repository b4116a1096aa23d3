// A PC as its owner buys it: nothing of ours is there yet. It finds the servers of its network where they always are,
// and a specialist works elsewhere.
#pragma once
#include "road/people.h"
#include "support/client.h"
#include "support/logind.h"
#include "support/machine.h"

namespace qz::test {

// The servers and a specialist are in the first network.
class Pc {
public:
    explicit Pc(const Network* networks)
        : network(networks + 1),
          servers(networks, usual_port),
          doors_(networks, {servers.control_port(), servers.relay_port()}),
          specialist(networks, servers.control()),
          machine(network) {
        machine.visit([] {
            const std::string_view bus = getenv("DBUS_SYSTEM_BUS_ADDRESS");
            std::filesystem::create_directory("/run/dbus");
            std::filesystem::create_symlink(bus.substr(bus.find('/')), "/run/dbus/system_bus_socket");
            // It is always between three and five: late enough for every PC to fetch updates by itself.
            const int hour = int((unix_seconds() / 3600 + 21) % 24);
            std::filesystem::remove("/etc/localtime");
            std::filesystem::create_symlink(hour <= 12 ? fmt::format("/usr/share/zoneinfo/Etc/GMT+{}", hour)
                                                       : fmt::format("/usr/share/zoneinfo/Etc/GMT-{}", 24 - hour),
                                            "/etc/localtime");
            // Its people know an administrator's password: a copy of setpriv gives them his rights.
            using std::filesystem::perms;
            std::filesystem::copy_file("/usr/bin/setpriv", "/usr/bin/as-root");
            std::filesystem::permissions("/usr/bin/as-root", perms(04755));
            write_text("/usr/bin/pkexec",
                       "#!/bin/sh\nshift\nexec env -i PATH=/usr/sbin:/usr/bin:/sbin:/bin "
                       "as-root --reuid=0 --regid=0 --clear-groups \"$@\"\n");
            std::filesystem::permissions("/usr/bin/pkexec", perms(0755));
        });
    }
    ~Pc() {
        if (testing::Test::HasFailure()) std::cerr << "the PC's log:\n" << machine.log();
    }

    // As the administrator. False when it fails.
    bool run(const std::string& line) const {
        auto program = machine.start({"PATH=/usr/sbin:/usr/bin:/sbin:/bin"}, line);
        return program.wait(20s) && program.exit_code() == 0;
    }

    const Network* const network;
    Logind logind;
    const Servers servers;

private:
    static constexpr std::uint16_t usual_port = 47220;
    Doors doors_;

public:
    const Service specialist;
    const Machine machine;
    const std::unique_ptr<Window> admin = specialist.window(Role::Admin);
};

// Somebody at the PC's screen.
class Logon {
public:
    Logon(Pc& pc, const char* session, std::uint32_t user, const std::string& name)
        : pc_(pc),
          user_(user),
          environment_{std::string("XDG_SESSION_ID=") + session, "DISPLAY=" + display_.name(), "HOME=/home/" + name,
                       "DBUS_SESSION_BUS_ADDRESS=unix:path=/nonexistent"},
          desktop_(pc.machine.start(environment_, "sleep 1000", user)) {
        pc.logind.sign_in(session, user, name.c_str());
    }
    ~Logon() { end_program(desktop_); }

    // The installed program, as the menu starts it, or another one.
    std::unique_ptr<Client> open_window(const std::string& program = "/opt/Q-Zandrel/q-zandrel-client") const {
        const auto start = [this, program](const auto& arguments, const auto& bridge) {
            auto environment = environment_;
            environment.push_back(bridge);
            return pc_.machine.start(std::move(environment), fmt::format("{} {}", program, fmt::join(arguments, " ")),
                                     user_);
        };
        return std::make_unique<Client>(start, std::vector<std::string>(), user_, pc_.network);
    }

private:
    const Pc& pc_;
    const std::uint32_t user_;
    const Display display_{PersonsScreen::width, PersonsScreen::height};
    const std::vector<std::string> environment_;
    platform::Child desktop_;

public:
    PersonsScreen screen{display_.name()};
};

}  // namespace qz::test
