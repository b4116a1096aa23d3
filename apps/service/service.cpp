#include "service.h"

#include <boost/asio/experimental/awaitable_operators.hpp>

#include "barrier.h"
#include "channel/endpoint.h"
#include "channel/sentences.h"
#include "configuration.h"
#include "diag/log.h"
#include "diag/tasks.h"
#include "host/engine/runner.h"

namespace q_service {
namespace {

using namespace qz;
using platform::ServiceLink;

constexpr auto restart_after = 3s;            // the host ends only when it crashes
constexpr std::uint32_t stop_takes = 10'000;  // ms, as the manager is told
constexpr std::uint32_t not_implemented = 120;

// Until it is cancelled, which `stopping` announces.
Task<> keep_host(Loop& loop, Pool& pool, lifecycle::InstallationGate& gate, const bool& stopping) {
    for (;;) {
        std::string failure;
        try {
            co_await host::run_host(loop, pool, cfg({}, pipe_name(), {}), gate);
        } catch (const std::exception& error) {
            failure = error.what();
        }
        if (stopping) co_return;
        diag("поток хоста завершился ошибкой: {}", failure);
        co_await pause_for(restart_after);
    }
}

Task<> ordered(Inbox<std::monostate> stop) { co_await stop.pop(); }

Task<> serve(Loop& loop, Pool& pool, ServiceLink& manager, const Inbox<std::monostate>& stop) {
    using namespace asio::experimental::awaitable_operators;
    lifecycle::InstallationGate gate;
    TaskGroup host(loop);
    bool stopping = false;
    host.spawn("хост", keep_host(loop, pool, gate, stopping));
    const auto end = co_await (serve_barrier(loop, gate) || ordered(stop));
    if (const auto* sealed = std::get_if<0>(&end)) {
        if (*sealed)
            manager.report({.state = platform::service_stop_pending, .checkpoint = 1, .wait_hint = stop_takes});
        else
            diag("машинный барьер недоступен: {}", sealed->error().text);
    }
    stopping = true;
    co_await host.end();
    loop.stop();
}

}  // namespace

void service_main(ServiceLink& manager) {
    // Here there is no screen: a helper in the user's session captures and takes the input.
    setenv("QZ_DESKTOP_BRIDGE", "1", 1);
    diag("{}", sentence::log_started);
    Loop loop;
    Inbox<std::monostate> stop(loop);  // the order comes from another thread
    manager.on_control([stop](std::uint32_t control) -> std::uint32_t {
        if (control == ServiceLink::stop) stop.push({});
        return control == ServiceLink::stop || control == ServiceLink::interrogate ? 0 : not_implemented;
    });
    manager.report({.state = platform::service_running, .controls = platform::accepts_stop});
    {
        Pool pool;
        spawn(loop, "служба", serve(loop, pool, manager, stop));
        loop.run();
    }
    stop.close();
    manager.report({.state = platform::service_stopped});
}

}  // namespace q_service
