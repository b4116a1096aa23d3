#include "lifecycle/retirement.h"

#include <fmt/ranges.h>

#include <thread>

#include "base/product.h"
#include "diag/log.h"
#include "lifecycle/leftovers.h"
#include "lifecycle/registration.h"
#include "lifecycle/running_programs.h"
#include "lifecycle/service_manager.h"
#include "platform/errors.h"
#include "records/trusted_files.h"

namespace qz::lifecycle {
namespace {

constexpr auto order_limit = 60s;  // for a service to take the order to stop
constexpr auto stop_limit = 15s;   // to stop then, and for whatever else runs to end by itself
constexpr auto last_limit = 2s;    // after it was asked to
constexpr auto pause = 100ms;

// Whether `condition` came true within `limit`.
bool soon(Clock::duration limit, auto condition) {
    for (const auto deadline = Clock::now() + limit; !condition(); std::this_thread::sleep_for(pause))
        if (Clock::now() >= deadline) return false;
    return true;
}

bool has_stopped(std::string_view name) {
    const auto status = platform::service_status(name);
    return status ? is_stopped(*status) : is_gone(status.error());
}

Result<> stop(std::string_view name) {
    Result<> ordered;
    const bool taken = soon(order_limit, [&] {
        if (has_stopped(name)) return true;
        ordered = platform::stop_service(name);
        return ordered || ordered.error().code != platform::service_silent;
    });
    if (!taken || (!ordered && !has_stopped(name) && ordered.error().code != platform::service_not_running))
        return fail("ControlService STOP: " + ordered.error().text);
    if (!soon(stop_limit, [&] { return has_stopped(name); }))
        return fail(fmt::format("служба {}: остановка и выход процесса не подтверждены", name));
    return {};
}

Result<> retire(std::string_view name) {
    const auto config = platform::service_config(name);
    if (!config && config.error().code == platform::service_missing) return {};
    if (config) {
        const auto image = classify_registration(*config, setup::install_dir());
        if (!image) return fail(fmt::format("launch path {}: {}", name, image.error().text));
        if (auto trusted = setup::acl::retain_policy(*image, {}); !trusted)
            return fail(fmt::format("служба {}: провенанс образа: {}", name, trusted.error().text));
        if (auto stopped = stop(name); !stopped) return stopped;
    } else if (!is_gone(config.error())) {
        return fail(fmt::format("QueryServiceConfig {}: {}", name, config.error().text));
    }
    const auto removed = platform::remove_service(name);
    if (!removed && !is_gone(removed.error())) return fail("DeleteService: " + removed.error().text);
    return {};
}

std::vector<RunningProgram> running_hosts() {
    auto hosts = running_programs();
    std::erase_if(hosts, [](const auto& each) { return !service_image_name(each.name); });
    return hosts;
}

Result<> end_hosts() {
    const auto all_ended = [] { return running_hosts().empty(); };
    if (soon(stop_limit, all_ended)) return {};
    int ended = 0, left = 0;
    for (const auto& host : running_hosts())
        if (host.parent <= 1) ++(end_service(host.process) ? ended : left);  // whoever started it has gone
    if (left) diag("сиротские host-процессы не завершены: {} (завершено {})", left, ended);
    if (soon(last_limit, all_ended)) return {};
    std::vector<std::uint32_t> numbers;
    for (const auto& host : running_hosts()) numbers.push_back(host.process.id());
    return fail(fmt::format("живой host запрещает uninstall cleanup (pid {})", fmt::join(numbers, ", ")));
}

}  // namespace

Result<> retire_services() {
    for (const auto name : product::service_names)
        if (auto retired = retire(name); !retired) return retired;
    if (auto confirmed = confirm_unregistered(); !confirmed) return confirmed;
    if (auto ended = end_service_manager(); !ended) return ended;
    return end_hosts();
}

}  // namespace qz::lifecycle
