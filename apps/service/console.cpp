#include <boost/asio/signal_set.hpp>
#include <csignal>
#include <cstdio>
#include <cstring>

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

// Nobody need be reading.
void say(const std::string& text, std::FILE* stream) {
    std::fputs(text.c_str(), stream);
    std::fflush(stream);
}

host::HostCfg console_cfg() {
    std::optional<asio::ip::tcp::endpoint> local_tcp;
    if (variable("QZ_LOCAL_TCP") == "1") local_tcp.emplace(asio::ip::address_v4::loopback(), 0);
    // Whoever started this with a loopback listener reads its port here.
    const auto ready = [](const asio::ip::tcp::endpoint& address) {
        say(fmt::format("ready {}:{}\n", address.address().to_string(), address.port()), stdout);
    };
    return cfg(local_tcp, variable("QZ_PIPE") == "0" ? std::nullopt : std::optional(pipe_name()), ready);
}

// Until it is cancelled, which `stopping` announces.
Task<> keep_host(Loop& loop, Pool& pool, const bool& stopping) {
    for (;;) {
        lifecycle::InstallationGate gate;
        try {
            co_await host::run_host(loop, pool, console_cfg(), gate);
        } catch (const std::exception& error) {
            if (stopping) co_return;
            diag("{}", error.what());
            say(fmt::format("{}\n", error.what()), stderr);
        }
        co_await pause_for(restart_after);
    }
}

}  // namespace

void console() {
    setenv("QZ_DESKTOP_BRIDGE", "1", 1);
    Loop loop;
    Pool pool;
    TaskGroup host(loop);
    bool stopping = false;
    host.spawn("консольный хост", keep_host(loop, pool, stopping));

    asio::signal_set ends(loop);
    // In the background of a script, or under nohup, it was told to outlive some of them.
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
        if (std::signal(signal, SIG_IGN) != SIG_IGN) ends.add(signal);
    ends.async_wait([&](auto, int signal) {
        diag("останавливаюсь по сигналу {} ({})", signal, sigdescr_np(signal));
        ends.clear();  // who asks again doesn't want to wait
        stopping = true;
        spawn(loop, "остановка", [](Loop& loop, TaskGroup& host) -> Task<> {
            co_await host.end();
            loop.stop();
        }(loop, host));
    });
    loop.run();
}

}  // namespace q_service
