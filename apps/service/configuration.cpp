#include "configuration.h"

#include <fmt/format.h>

#include <boost/asio/ip/address.hpp>
#include <ranges>

#include "base/product.h"
#include "base/text.h"
#include "platform/identity.h"
#include "platform/machine.h"

namespace q_service {
namespace {

using qz::platform::variable;

// The server of this build.
const std::string built_in = fmt::format("control = {}\nname = localhost\n", qz::product::control_server);

}  // namespace

Server bootstrap(std::string_view text) {
    Server server;
    for (const auto part : std::views::split(text, '\n')) {
        const auto line = qz::trim({part.begin(), part.end()});
        const auto equals = line.find('=');
        if (line.starts_with('#') || equals == line.npos) continue;
        const auto key = qz::trim(line.substr(0, equals)), value = qz::trim(line.substr(equals + 1));
        if (value.empty()) continue;
        if (key == "control") server.control = value;
        if (key == "name") server.name = value;
    }
    return server;
}

std::string server_name_for(std::string_view control) {
    const std::string host(control.substr(0, control.rfind(':')));
    boost::system::error_code none;
    qz::asio::ip::make_address(host, none);
    return none ? host : "localhost";
}

qz::host::HostCfg cfg(std::optional<qz::asio::ip::tcp::endpoint> local_tcp, std::optional<std::string> pipe,
                      std::function<void(qz::asio::ip::tcp::endpoint)> tcp_ready) {
    const auto server = bootstrap(built_in);
    const auto state = qz::platform::default_state_dir();
    auto control = variable("QZ_CONTROL_ADDR").value_or(server.control);
    auto name = variable("QZ_SERVER_NAME").value_or(server.name.empty() ? server_name_for(control) : server.name);
    return {.control = std::move(control),
            .server_name = std::move(name),
            .server_cert = variable("QZ_SERVER_CERT").value_or(state / "control.cert.der"),
            .server_sign = variable("QZ_SERVER_SIGN").value_or(state / "server.ed25519.pub"),
            .state_dir = state,
            .harden_state = qz::platform::is_local_system() || variable("QZ_HARDEN_STATE") == "1",
            .computer_name = qz::platform::computer_name(),
            .device_key_name = variable("QZ_DEVICE_KEY_NAME").value_or("Q-Zandrel Device"),
            .pipe = std::move(pipe),
            .local_tcp = local_tcp,
            .tcp_ready = std::move(tcp_ready)};
}

}  // namespace q_service
