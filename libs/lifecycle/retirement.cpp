#include "lifecycle/retirement.h"

#include <fmt/ranges.h>

#include "base/product.h"
#include "lifecycle/install/old_service.h"
#include "lifecycle/registration.h"
#include "lifecycle/service_manager.h"
#include "platform/errors.h"
#include "records/trusted_files.h"

namespace qz::lifecycle {
namespace {

constexpr auto order_limit = 60s;  // for a service to take the order to stop
constexpr auto stop_limit = 15s;   // to stop then, and for whatever else runs to end by itself

bool has_stopped(std::string_view name) {
    const auto status = platform::service_status(name);
    return status ? is_stopped(*status) : is_gone(status.error());
}

Result<> stop(install::Services& pc, std::string_view name) {
    Result<> ordered;
    const bool taken = *install::poll_until(pc, order_limit, [&] {
        if (has_stopped(name)) return true;
        ordered = platform::stop_service(name);
        return ordered || ordered.error().code != platform::service_silent;
    });
    if (!taken || (!ordered && !has_stopped(name) && ordered.error().code != platform::service_not_running))
        return fail("ControlService STOP: " + ordered.error().text);
    if (!*install::poll_until(pc, stop_limit, [&] { return has_stopped(name); }))
        return fail(fmt::format("служба {}: остановка и выход процесса не подтверждены", name));
    return {};
}

Result<> retire(install::Services& pc, std::string_view name) {
    const auto config = platform::service_config(name);
    if (!config && config.error().code == platform::service_missing) return {};
    if (config) {
        const auto image = classify_registration(*config, setup::install_dir());
        if (!image) return fail(fmt::format("launch path {}: {}", name, image.error().text));
        if (auto trusted = setup::acl::retain_policy(*image, {}); !trusted)
            return fail(fmt::format("служба {}: провенанс образа: {}", name, trusted.error().text));
        if (auto stopped = stop(pc, name); !stopped) return stopped;
    } else if (!is_gone(config.error())) {
        return fail(fmt::format("QueryServiceConfig {}: {}", name, config.error().text));
    }
    const auto removed = platform::remove_service(name);
    if (!removed && !is_gone(removed.error())) return fail("DeleteService: " + removed.error().text);
    return {};
}

}  // namespace

Result<> retire_services() {
    const auto pc = install::services_of_this_pc();
    for (const auto name : product::service_names)
        if (auto retired = retire(*pc, name); !retired) return retired;
    if (auto confirmed = confirm_unregistered(); !confirmed) return confirmed;
    if (auto ended = end_service_manager(); !ended) return ended;
    if (install::await_no_host(*pc, stop_limit)) return {};
    std::vector<std::uint32_t> numbers;
    for (const auto& host : pc->hosts()) numbers.push_back(host.process);
    return fail(fmt::format("живой host запрещает uninstall cleanup (pid {})", fmt::join(numbers, ", ")));
}

}  // namespace qz::lifecycle
