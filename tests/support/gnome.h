// A GNOME desktop on Wayland, without a screen.
#pragma once
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <functional>
#include <iostream>

#include "support/program.h"
#include "support/scratch.h"
#include "support/soon.h"

namespace qz::test {

class Gnome {
public:
    // Starts a program with this environment.
    using Start = std::function<platform::Child(std::vector<std::string> environment, const std::string& line)>;

    // On this machine.
    Gnome(int width, int height)
        : Gnome(geteuid(), width, height, [](auto environment, const std::string& line) {
              return platform::start({.program = "/bin/sh",
                                      .arguments = {"-c", "exec setpriv --pdeathsig KILL " + line},
                                      .environment = std::move(environment)})
                  .value();
          }) {}
    // Its programs are those of another user, or on another machine.
    Gnome(std::uint32_t user, int width, int height, Start program) : start_(std::move(program)) {
        if (chown(folder_.path().c_str(), user, user)) std::abort();
        const std::string folder = folder_.path(), bus = "unix:path=" + folder + "/bus";
        environment_ = {"PATH=/usr/bin:/bin",
                        "HOME=" + folder,
                        "LANG=C.UTF-8",
                        "XDG_RUNTIME_DIR=" + folder,
                        "DBUS_SESSION_BUS_ADDRESS=" + bus,
                        "DBUS_SYSTEM_BUS_ADDRESS=" + bus,  // it needs some answer
                        "XDG_SESSION_TYPE=wayland",
                        "XDG_CURRENT_DESKTOP=GNOME"};
        const auto comes = [&](const char* socket) { return soon([&] { return exists(folder_ / socket); }); };
        start("dbus-daemon --session --nofork --nopidfile --address=" + bus);
        comes("bus");
        start("pipewire");
        comes("pipewire-0");
        start("wireplumber -c policy.conf");
        // Now and then it locks itself up as it starts its first program.
        for (int attempt = 0; attempt < 3; ++attempt) {
            start(fmt::format("gnome-shell --wayland --headless --virtual-monitor {}x{} >~/log 2>&1", width, height));
            // It names the display of older programs to those that it starts itself.
            if (!soon([&] { return find_display(); }, 60s) || close_overview()) break;
            end_shell();
        }
    }
    ~Gnome() {
        if (testing::Test::HasFailure() || !runs()) std::cerr << "the desktop's log:\n" << read_text(folder_ / "log");
        end_shell();
        for (auto& program : programs_) end_program(program);
    }

    static bool installed() { return std::system("command -v gnome-shell >/dev/null") == 0; }
    bool runs() const { return !display_.empty(); }
    // For older programs.
    const std::string& display() const { return display_; }

    // A program of the person there, which finds the desktop by its environment.
    void start(const std::string& line) {
        auto environment = environment_;
        if (runs()) environment.insert(environment.end(), {"DISPLAY=" + display_, "XAUTHORITY=" + key_});
        programs_.push_back(start_(std::move(environment), line));
    }
    // A program that `work` starts here finds it, too.
    auto visit(auto work) const {
        const ScratchVariable display("DISPLAY", display_), key("XAUTHORITY", key_),
            folder("XDG_RUNTIME_DIR", folder_.path()),
            bus("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + (folder_ / "bus").string());
        return work();
    }

private:
    // It begins with one, which hides what programs show.
    bool close_overview() {
        const std::string overview = "-property org.gnome.Shell /org/gnome/Shell org.gnome.Shell OverviewActive";
        start("/bin/sh -c 'until busctl --user get" + overview +
              " | grep -q true; do sleep 0.1; done; busctl --user set" + overview + " b false'");
        return programs_.back().wait(60s);
    }
    // With what it has started: that would outlive it.
    void end_shell() {
        for (const auto& process : platform::processes())
            if (process.name == "gnome-shell" || process.name == "Xwayland")
                if (read_text(fmt::format("/proc/{}/environ", process.id)).contains(folder_.path().native()))
                    kill(pid_t(process.id), SIGKILL);
        display_.clear();
    }
    bool find_display() {
        for (const auto& process : platform::processes()) {
            if (process.name != "Xwayland") continue;
            std::vector<std::string> words;
            std::ifstream file(fmt::format("/proc/{}/cmdline", process.id));
            for (std::string word; std::getline(file, word, '\0');) words.push_back(word);
            const auto key = std::ranges::find_if(
                words, [&](const auto& word) { return word.starts_with(folder_.path().native()); });
            if (key == words.end()) continue;
            key_ = *key;
            display_ = words[1];
        }
        return runs();
    }

    const Start start_;
    const ScratchDir folder_;
    std::vector<std::string> environment_;
    std::vector<platform::Child> programs_;
    std::string display_, key_;
};

}  // namespace qz::test
