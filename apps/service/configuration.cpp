#include "configuration.h"

#include <boost/asio/ip/address.hpp>

#include "base/control_server.h"
#include "platform/identity.h"
#include "platform/machine.h"

namespace q_service {
using qz::platform::variable;

std::string server_name_for(std::string_view control) {
    const std::string host(control.substr(0, control.rfind(':')));
    boost::system::error_code none;
    qz::asio::ip::make_address(host, none);
    return none ? host : "localhost";
}

qz::host::HostCfg cfg(std::optional<qz::asio::ip::tcp::endpoint> local_tcp, std::optional<std::string> pipe,
                      std::function<void(qz::asio::ip::tcp::endpoint)> tcp_ready) {
    const auto server = qz::built_in_control_server();
    const auto state = qz::platform::default_state_dir();
    auto control = variable("QZ_CONTROL_ADDR").value_or(server.address);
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
