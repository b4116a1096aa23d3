// The control node and the relay as a program of their own.
#pragma once
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "platform/processes.h"
#include "support/network.h"

namespace qz::test {

class Servers {
public:
    // By default at any port that is free, in the network of the test.
    explicit Servers(const Network* network = nullptr, std::uint16_t control_port = 0) {
        int commands[2], replies[2];
        if (pipe2(commands, O_CLOEXEC) || pipe2(replies, O_CLOEXEC)) std::abort();
        const platform::Handle input(commands[0]), output(replies[1]);
        commands_ = platform::Handle(commands[1]);
        replies_ = fdopen(replies[0], "r");
        platform::Launch launch{.program = platform::own_image().parent_path() / "qz-servers",
                                .arguments = {std::to_string(control_port)},
                                .environment = platform::own_environment(),
                                .input = input.get(),
                                .output = output.get(),
                                .dies_with_us = true};
        if (network) network->start_there(launch);
        program_ = platform::start(launch).value();
        char address[64];
        if (std::fscanf(replies_, "control %63s relay localhost:%hu", address, &relay_port_) != 2) std::abort();
        control_ = address;
    }
    Servers(const Servers&) = delete;
    ~Servers() { std::fclose(replies_); }

    const std::string& control() const { return control_; }
    std::uint16_t control_port() const { return std::uint16_t(std::atoi(&control_[control_.find(':') + 1])); }
    std::uint16_t relay_port() const { return relay_port_; }
    // One of the commands in servers/main.cpp.
    void tell(std::string command) const {
        command += '\n';
        if (write(commands_.get(), command.data(), command.size()) < 0) std::abort();
    }

private:
    platform::Handle commands_;
    std::FILE* replies_;
    std::optional<platform::Child> program_;
    std::string control_;
    std::uint16_t relay_port_ = 0;
};

}  // namespace qz::test
