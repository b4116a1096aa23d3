// The window program on the screen of a PC, driven as a person would.
#pragma once
#include <sys/fsuid.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/asio/write.hpp>
#include <nlohmann/json.hpp>

#include "desktop/profile/folder.h"
#include "desktop/screens/long_texts.h"
#include "support/service.h"

namespace qz::test {

class Client {
public:
    // Starts the program with these arguments and this line of environment.
    using Start = std::function<platform::Child(std::vector<std::string> arguments, std::string bridge)>;

    // At the PC of a service. Without one beside its program it starts none itself.
    explicit Client(const Service& service, std::vector<std::string> arguments = {},
                    std::vector<std::string> environment = {},
                    const platform::Path& folder = platform::own_image().parent_path())
        : Client(
              [&service, environment = std::move(environment), folder](auto arguments, auto bridge) {
                  return start(service, folder, std::move(arguments), environment, std::move(bridge));
              },
              std::move(arguments)) {}
    // As another user of this machine, in another network.
    explicit Client(Start start, std::vector<std::string> arguments = {}, std::uint32_t user = geteuid(),
                    const Network* network = nullptr)
        : start_(std::move(start)), program_(start_again_as(std::move(arguments))) {
        const auto connect = [&] {
            setfsuid(user);  // it answers nobody else
            const auto end = std::chrono::steady_clock::now() + 20s;
            boost::system::error_code error;
            do socket_.connect({asio::ip::address_v4::loopback(), port_}, error);
            while (error && std::chrono::steady_clock::now() < end);
            setfsuid(geteuid());
        };
        network ? network->run(connect) : connect();
    }
    ~Client() {  // left behind, it would start a service of its own
        (void)program_.kill();
        program_.wait(20s);
    }

    // What the window says of itself (ui/bridge.h).
    nlohmann::json state() {
        command("state");
        std::string answer;
        asio::read_until(socket_, asio::dynamic_buffer(answer), '\n');
        return nlohmann::json::parse(answer);
    }
    void command(const std::string& line) { asio::write(socket_, asio::buffer(line + "\n")); }
    void press(const std::string& button) { command("press " + button); }
    bool offers(const std::string& button) {
        for (const auto& shown : state()["buttons"])
            if (shown == button) return true;
        return false;
    }

    // Once it is there. False when it doesn't come.
    bool find_and_press(const std::string& button) {
        if (!soon([&] { return offers(button); })) return false;
        press(button);
        return soon([&] { return state()["last"] == fmt::format("press {}: ok", button); });
    }

    // The program once more, as it is started from the menu; its exit code.
    int start_again(std::vector<std::string> arguments = {}) {
        auto again = start_again_as(std::move(arguments));
        return again.wait(20s) ? *again.exit_code() : -1;
    }
    platform::Child& program() { return program_; }

private:
    platform::Child start_again_as(std::vector<std::string> arguments) const {
        return start_(std::move(arguments), "QZ_UI_BRIDGE=" + std::to_string(port_));
    }
    // The person has been through the first run.
    static void agree(const Service& service) {
        const ScratchVariable root("QZ_PLATFORM_ROOT", service.folder.path()),
            state("QZ_CLIENT_DIR", service.folder / "state");
        (void)platform::replace_plain_file(desktop::own_file("license.accepted"), desktop::agreement_digest());
        (void)platform::replace_plain_file(desktop::own_file("wizard.done"), "done");
    }
    static platform::Child start(const Service& service, const platform::Path& folder,
                                 std::vector<std::string> arguments, const std::vector<std::string>& environment,
                                 std::string bridge) {
        agree(service);
        platform::Launch launch{
            .program = folder / platform::program_file_name("q-zandrel-client"),
            .arguments = std::move(arguments),
            .environment = platform::own_environment(
                {"QZ_PLATFORM_ROOT", "QZ_CLIENT_DIR", "DISPLAY", "QZ_UI_BRIDGE", "DBUS_SESSION_BUS_ADDRESS"}),
            .dies_with_us = true};
        for (const auto& line : environment) launch.environment.push_back(line);
        launch.environment.push_back("QZ_PLATFORM_ROOT=" + service.folder.path().native());
        launch.environment.push_back("QZ_CLIENT_DIR=" + (service.folder / "state").native());
        launch.environment.push_back("DISPLAY=" + service.display());
        launch.environment.push_back(std::move(bridge));
        return platform::start(launch).value();
    }
    static std::uint16_t free_port() {
        Loop loop;
        return asio::ip::tcp::acceptor(loop, {asio::ip::address_v4::loopback(), 0}).local_endpoint().port();
    }

    const Start start_;
    const std::uint16_t port_ = free_port();
    platform::Child program_;
    Loop loop_;
    asio::ip::tcp::socket socket_{loop_};
};

}  // namespace qz::test
