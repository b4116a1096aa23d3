// A PC that runs the service program as its owner would: with a screen, folders and a LAN port of its own. Its people
// are local programs that the test drives.
#pragma once
#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <iostream>

#include "base/text.h"
#include "channel/service/program.h"
#include "display/clipboard.h"
#include "lan/settings.h"
#include "platform/processes.h"
#include "support/display.h"
#include "support/network.h"
#include "support/ports.h"
#include "support/scratch.h"
#include "support/soon.h"
#include "support/trust.h"
#include "support/window.h"

namespace qz::test {

class Service {
public:
    // `control`: address of the control server; by default there is none.
    explicit Service(std::string control = "127.0.0.1:1", int width = 800, int height = 600)
        : Service(nullptr, std::move(control), width, height) {}
    // In a network of its own it has the usual LAN port.
    // Without `waits` it may still be starting when this returns: a second one then starts in the same time.
    // `display`: one that is there already.
    explicit Service(const Network* network, std::string control = "127.0.0.1:1", int width = 800, int height = 600,
                     bool waits = true, const std::string& display = {})
        : lan_port(network ? lan::default_port : free_port()),
          network_(network),
          control_(std::move(control)),
          display_(display.empty() ? Display(width, height) : Display(display)) {
        for (const auto* file : {"control.cert.der", "relay.cert.der", "server.ed25519.pub"})
            write_text(folder / "state" / file, as_text(trust_file(file)));
        launch();
        if (waits) wait_until_ready();
    }
    ~Service() {
        kill();  // the next test's display may get the same name
        if (testing::Test::HasFailure())
            std::cerr << "the service's log:\n" << log() << "its output:\n" << read_text(folder / "output");
    }

    void start() {
        launch();
        wait_until_ready();
    }
    const std::string& display() const { return display_.name(); }
    std::uint32_t process() const { return process_->id(); }
    void kill() {
        (void)process_->kill();
        process_->wait(20s);
    }
    // As Ctrl+C does. False when it doesn't end.
    bool stop() { return process_->ask_to_end() && process_->wait(20s); }

    // Where its programs reach it.
    Endpoint endpoint(Role role) const {
        return {.pipe = {},
                .tcp = wait_until_ready(),
                .pass = *read_pass(folder / "state" / "gate"),
                .admin = role == Role::Admin};
    }
    // A program of the person at this PC, or of the specialist.
    std::unique_ptr<Window> window(Role role) const {
        auto window = open_window(role);
        window->wait<event::Ready>();
        return window;
    }
    // A program of its own with these lines (window_main.cpp), which the service knows by its file: false when one
    // of them could not be carried out.
    bool run_window(Role role, const std::string& lines) const {
        const auto script = folder / "script";
        write_text(script, "wait Ready\n" + lines);  // it must still run when the service looks at its file
        const ScratchVariable root("QZ_PLATFORM_ROOT", folder.path()), state("QZ_CLIENT_DIR", folder / "state");
        const auto program = platform::own_image().parent_path() / "qz-window";
        return std::system(fmt::format("'{}' {} < '{}' > /dev/null", program.string(),
                                       role == Role::Admin ? "admin" : "client", script.string())
                               .c_str()) == 0;
    }
    // As its programs show it, once a server has given it.
    std::string number() const {
        const auto window = open_window(Role::Client);
        const auto ready = window->wait<event::Ready>([](const auto& ready) { return !ready.number.empty(); });
        return ready ? ready->number : "";
    }
    std::string log() const { return read_text(folder / "state" / "logs" / "q-service.log"); }
    // Its screen, for what the person there would do and see.
    std::unique_ptr<Visitor> visit() const {
        const ScratchVariable display("DISPLAY", display_.name());
        return std::make_unique<Visitor>();
    }
    // Where the person there copies and pastes.
    std::unique_ptr<platform::Clipboard> clipboard() const {
        const ScratchVariable display("DISPLAY", display_.name());
        return std::make_unique<platform::Clipboard>();
    }

    const ScratchDir folder;
    const std::uint16_t lan_port;

private:
    void launch() {
        programs_.clear();
        const auto output = folder / "output";
        const platform::Handle file(open(output.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
        platform::Launch service{
            .program = platform::own_image().parent_path() / platform::program_file_name("q-service"),
            .arguments = {"--console"},
            .environment = platform::own_environment(
                {"QZ_PLATFORM_ROOT", "QZ_CLIENT_DIR", "DISPLAY", "QZ_CONTROL_ADDR", "QZ_LAN_PORT", "QZ_LOCAL_TCP"}),
            .output = file.get(),
            .dies_with_us = true};
        for (const auto& [name, value] :
             std::initializer_list<std::pair<std::string, std::string>>{{"QZ_PLATFORM_ROOT", folder.path()},
                                                                        {"QZ_CLIENT_DIR", folder / "state"},
                                                                        {"DISPLAY", display_.name()},
                                                                        {"QZ_CONTROL_ADDR", control_},
                                                                        {"QZ_LAN_PORT", std::to_string(lan_port)},
                                                                        {"QZ_LOCAL_TCP", "1"}})
            service.environment.push_back(name + "=" + value);
        if (network_) network_->start_there(service);
        process_ = platform::start(service).value();
    }
    // Where its programs reach it.
    const std::string& wait_until_ready() const {
        if (!programs_.empty()) return programs_;
        std::string ready;  // "ready 127.0.0.1:<port>"
        soon([&] { return (ready = read_text(folder / "output")).ends_with('\n'); });
        return programs_ = trim(ready.substr(std::min(ready.size(), std::string_view("ready ").size())));
    }
    std::unique_ptr<Window> open_window(Role role) const {
        const auto open = [&] { return std::make_unique<Window>(endpoint(role)); };
        return network_ ? network_->run(open) : open();
    }
    const Network* const network_;
    const std::string control_;
    Display display_;
    std::optional<platform::Child> process_;
    mutable std::string programs_;
};

}  // namespace qz::test
