// A PC with the service installed as on a user's: in the usual folders, started at boot by root, with two people. The
// folders are those of a mount namespace: the machine that the test runs on keeps its own.
#pragma once
#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>

#include "platform/service_manager.h"
#include "support/logind.h"
#include "support/road.h"

namespace qz::test {

class Installed {
public:
    // Their numbers are no other test's: the service manager looks for a person's programs among all of the machine.
    const std::uint32_t anna = 1'000'000 + 3 * std::uint32_t(getpid()), boris = anna + 1, greeter = anna + 2;

    // Only root can have one.
    static bool possible() {
        bool made = false;
        std::thread([&] {
            made = unshare(CLONE_NEWNS) == 0 && mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
        }).join();
        return made;
    }

    Installed() {
        const auto programs = platform::own_image().parent_path();
        write_text(scratch_ / "passwd", read_text("/etc/passwd") + fmt::format("anna:x:{0}:{0}::/home/anna:/bin/sh\n"
                                                                               "boris:x:{1}:{1}::/home/boris:/bin/sh\n",
                                                                               anna, boris));
        std::thread([&] {
            const auto must = [](int done) {
                if (done) std::abort();
            };
            must(unshare(CLONE_NEWNS));
            must(mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr));
            for (const char* folder : {"/var/lib", "/run", "/opt", "/home"})
                must(mount("none", folder, "tmpfs", 0, "mode=755"));
            must(mount((scratch_ / "passwd").c_str(), "/etc/passwd", nullptr, MS_BIND, nullptr));
            // Without the real window, which would open over what these people have on their displays.
            std::filesystem::create_directories("/opt/Q-Zandrel/window");
            for (const std::string name :
                 {"q-service", "q-service-manager", "q-clipboard-keeper", "window/q-zandrel-client"}) {
                const auto place = "/opt/Q-Zandrel/" + name;
                write_text(place, "");
                must(mount((programs / name).c_str(), place.c_str(), nullptr, MS_BIND, nullptr));
            }
            for (const auto& [name, id] : {std::pair("/home/anna", anna), {"/home/boris", boris}}) {
                std::filesystem::create_directory(name);
                must(chown(name, id, id));
            }
            for (const auto* file : {"control.cert.der", "relay.cert.der", "server.ed25519.pub"})
                write_text(std::filesystem::path("/var/lib/Q-Zandrel") / file, as_text(trust_file(file)));
            const ScratchVariable root("QZ_PLATFORM_ROOT", std::nullopt);
            must(!platform::create_service("QService", {.command = "\"/opt/Q-Zandrel/q-service\""}));
            namespace_ = platform::Handle(open("/proc/thread-self/ns/mnt", O_RDONLY | O_CLOEXEC));
        }).join();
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

    // Runs a program there, as root or with the rights of one of its people.
    platform::Child start(std::vector<std::string> environment, const std::string& line, std::uint32_t user = 0) const {
        return platform::start(
                   {.program = "/usr/bin/nsenter",
                    .arguments = {fmt::format("--mount=/proc/{}/fd/{}", getpid(), namespace_.get()), "/usr/bin/setpriv",
                                  fmt::format("--reuid={}", user), fmt::format("--regid={}", user), "--clear-groups",
                                  "--pdeathsig=KILL", "/bin/sh", "-c", "exec " + line},
                    .environment = std::move(environment),
                    .dies_with_us = true})
            .value();
    }
    // A person's program with these lines (window_main.cpp). It has to find the service of the PC by itself.
    bool run_window(std::uint32_t user, const std::string& lines) const {
        auto window = start({}, "/opt/Q-Zandrel/window/q-zandrel-client <<end\nwait Ready\n" + lines + "end\n", user);
        return window.wait(20s) && window.exit_code() == 0;
    }
    std::string log() const {
        std::string text;
        std::thread([&] {
            if (unshare(CLONE_FS) == 0 && setns(namespace_.get(), CLONE_NEWNS) == 0)
                text = read_text("/var/lib/Q-Zandrel/logs/q-service.log");
        }).join();
        return text;
    }

    const std::uint16_t lan_port = free_lan_port();

private:
    ScratchDir scratch_;
    platform::Handle namespace_;
    std::optional<platform::Child> manager_;
};

}  // namespace qz::test
