#include "service.h"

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
constexpr platform::ServiceReport at_work{.state = platform::service_running,
                                          .controls = platform::accepts_stop | platform::answers_questions};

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

// Until it is to stop. Meanwhile it answers the manager's questions, on the loop that does all the work.
Task<> obey(Inbox<std::uint32_t> orders, ServiceLink& manager) {
    while (const auto order = co_await orders.pop()) {
        if (*order == ServiceLink::stop) co_return;
        manager.report(at_work);
    }
}

// `failure`: why it ends unasked.
Task<> serve(Loop& loop, Pool& pool, ServiceLink& manager, const Inbox<std::uint32_t>& orders, std::string& failure) {
    lifecycle::InstallationGate gate;
    TaskGroup host(loop);
    bool stopping = false;
    host.spawn("хост", keep_host(loop, pool, gate, stopping));
    const auto sealed = co_await unless(obey(orders, manager), serve_barrier(loop, gate));
    if (sealed && *sealed)
        manager.report({.state = platform::service_stop_pending, .checkpoint = 1, .wait_hint = stop_takes});
    else if (sealed)
        failure = sealed->error().text;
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
    Inbox<std::uint32_t> orders(loop);  // they come from another thread
    manager.on_control([orders](std::uint32_t control) -> std::uint32_t {
        if (control == ServiceLink::stop || control == ServiceLink::question) orders.push(control);
        return control == ServiceLink::stop || control == ServiceLink::interrogate ? 0 : not_implemented;
    });
    manager.report(at_work);
    std::string failure;
    {
        Pool pool;
        spawn(loop, "служба", serve(loop, pool, manager, orders, failure));
        loop.run();
    }
    orders.close();
    // Who goes without this word is started again.
    if (failure.empty()) return manager.report({.state = platform::service_stopped});
    diag("машинный барьер недоступен: {}", failure);
}

}  // namespace q_service
