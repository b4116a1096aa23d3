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
        : Client(folder / platform::program_file_name("q-zandrel-client"), service.folder.path(), service.display(),
                 service.folder / "state", std::move(arguments), std::move(environment)) {}
    // Without `state` it works with the service that is installed below `root`, if there is one.
    Client(std::filesystem::path file, std::filesystem::path root, std::string display,
           std::optional<std::string> state = {}, std::vector<std::string> arguments = {},
           std::vector<std::string> environment = {})
        : Client(
              [=](auto arguments, auto bridge) {
                  agree(root, state);
                  platform::Launch launch{
                      .program = file,
                      .arguments = std::move(arguments),
                      .environment = platform::own_environment(
                          {"QZ_PLATFORM_ROOT", "QZ_CLIENT_DIR", "DISPLAY", "QZ_UI_BRIDGE", "DBUS_SESSION_BUS_ADDRESS"}),
                      .dies_with_us = true};
                  for (const auto& line : environment) launch.environment.push_back(line);
                  launch.environment.push_back("QZ_PLATFORM_ROOT=" + root.native());
                  if (state) launch.environment.push_back("QZ_CLIENT_DIR=" + *state);
                  launch.environment.push_back("DISPLAY=" + display);
                  launch.environment.push_back(std::move(bridge));
                  return platform::start(launch).value();
              },
              std::move(arguments)) {}
    // As another user of this machine, in another network.
    explicit Client(Start start, std::vector<std::string> arguments = {}, std::uint32_t user = geteuid(),
                    const Network* network = nullptr)
        : start_(std::move(start)), user_(user), network_(network), program_(start_again_as(std::move(arguments))) {
        connect();
    }
    // Anew when another program has taken its place.
    void connect() {
        const auto reach = [&] {
            socket_ = asio::ip::tcp::socket(loop_);
            setfsuid(user_);  // it answers nobody else
            soon([&] {
                boost::system::error_code error;
                socket_.connect({asio::ip::address_v4::loopback(), port_}, error);
                return !error;
            });
            setfsuid(geteuid());
        };
        network_ ? network_->run(reach) : reach();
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
    static void agree(const std::filesystem::path& machine, const std::optional<std::string>& folder) {
        const ScratchVariable root("QZ_PLATFORM_ROOT", machine), state("QZ_CLIENT_DIR", folder);
        (void)platform::replace_plain_file(desktop::own_file("license.accepted"), desktop::agreement_digest());
        (void)platform::replace_plain_file(desktop::own_file("wizard.done"), "done");
    }

    const Start start_;
    const std::uint32_t user_;
    const Network* const network_;
    const std::uint16_t port_ = free_port();
    platform::Child program_;
    Loop loop_;
    asio::ip::tcp::socket socket_{loop_};
};

}  // namespace qz::test
