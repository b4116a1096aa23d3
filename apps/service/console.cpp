#include <cstdio>

#include "channel/endpoint.h"
#include "configuration.h"
#include "diag/log.h"
#include "diag/tasks.h"
#include "host/engine/runner.h"
#include "service.h"

namespace q_service {
namespace {

using namespace qz;
using platform::variable;

constexpr auto restart_after = 3s;

host::HostCfg console_cfg() {
    std::optional<asio::ip::tcp::endpoint> local_tcp;
    if (variable("QZ_LOCAL_TCP") == "1") local_tcp.emplace(asio::ip::address_v4::loopback(), 0);
    // Whoever started this with a loopback listener reads its port here.
    const auto ready = [](const asio::ip::tcp::endpoint& address) {
        fmt::print("ready {}:{}\n", address.address().to_string(), address.port());
        std::fflush(stdout);
    };
    return cfg(local_tcp, variable("QZ_PIPE") == "0" ? std::nullopt : std::optional(pipe_name()), ready);
}

Task<> keep_host(Loop& loop, Pool& pool) {
    for (;;) {
        lifecycle::InstallationGate gate;
        try {
            co_await host::run_host(loop, pool, console_cfg(), gate);
        } catch (const std::exception& error) {
            diag("{}", error.what());
            std::fputs(fmt::format("{}\n", error.what()).c_str(), stderr);  // nobody need be reading
        }
        co_await pause_for(restart_after);
    }
}

}  // namespace

void console() {
    setenv("QZ_DESKTOP_BRIDGE", "1", 1);
    Loop loop;
    Pool pool;
    spawn(loop, "консольный хост", keep_host(loop, pool));
    loop.run();
}

}  // namespace q_service
