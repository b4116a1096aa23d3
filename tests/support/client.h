// The window program on the screen of a PC, driven as a person would.
#pragma once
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
    explicit Client(const Service& service, std::vector<std::string> arguments = {},
                    std::vector<std::string> environment = {})
        : Client(platform::own_image().parent_path() / platform::program_file_name("q-zandrel-client"),
                 service.folder.path(), service.display(), service.folder / "state", std::move(arguments),
                 std::move(environment)) {}
    // Without `state` it works with the service that is installed below `root`, if there is one.
    Client(std::filesystem::path file, std::filesystem::path root, std::string display,
           std::optional<std::string> state = {}, std::vector<std::string> arguments = {},
           std::vector<std::string> environment = {})
        : file_(std::move(file)),
          root_(std::move(root)),
          state_(std::move(state)),
          display_(std::move(display)),
          environment_(std::move(environment)),
          program_(start(std::move(arguments))) {
        connect();
    }
    // Anew when another program has taken its place.
    void connect() {
        socket_ = asio::ip::tcp::socket(loop_);
        const auto end = std::chrono::steady_clock::now() + 20s;
        boost::system::error_code error;
        do socket_.connect({asio::ip::address_v4::loopback(), port_}, error);
        while (error && std::chrono::steady_clock::now() < end);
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

    // The program once more, as it is started from the menu; its exit code.
    int start_again(std::vector<std::string> arguments = {}) {
        auto again = start(std::move(arguments));
        return again.wait(20s) ? *again.exit_code() : -1;
    }
    platform::Child& program() { return program_; }

private:
    // The person has been through the first run.
    void agree() const {
        const ScratchVariable root("QZ_PLATFORM_ROOT", root_), state("QZ_CLIENT_DIR", state_);
        (void)platform::replace_plain_file(desktop::own_file("license.accepted"), desktop::agreement_digest());
        (void)platform::replace_plain_file(desktop::own_file("wizard.done"), "done");
    }
    platform::Child start(std::vector<std::string> arguments) {
        agree();
        platform::Launch launch{
            .program = file_,
            .arguments = std::move(arguments),
            .environment = platform::own_environment(
                {"QZ_PLATFORM_ROOT", "QZ_CLIENT_DIR", "DISPLAY", "QZ_UI_BRIDGE", "DBUS_SESSION_BUS_ADDRESS"}),
            .dies_with_us = true};
        for (const auto& line : environment_) launch.environment.push_back(line);
        launch.environment.push_back("QZ_PLATFORM_ROOT=" + root_.native());
        if (state_) launch.environment.push_back("QZ_CLIENT_DIR=" + *state_);
        launch.environment.push_back("DISPLAY=" + display_);
        launch.environment.push_back("QZ_UI_BRIDGE=" + std::to_string(port_));
        return platform::start(launch).value();
    }
    static std::uint16_t free_port() {
        Loop loop;
        return asio::ip::tcp::acceptor(loop, {asio::ip::address_v4::loopback(), 0}).local_endpoint().port();
    }

    const std::filesystem::path file_, root_;
    const std::optional<std::string> state_;
    const std::string display_;
    const std::vector<std::string> environment_;
    const std::uint16_t port_ = free_port();
    platform::Child program_;
    Loop loop_;
    asio::ip::tcp::socket socket_{loop_};
};

}  // namespace qz::test
