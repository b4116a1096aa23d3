#include "lifecycle/retirement.h"

#include <fmt/format.h>

#include "base/product.h"
#include "diag/log.h"
#include "lifecycle/install/old_service.h"
#include "lifecycle/registration.h"
#include "lifecycle/service_manager.h"
#include "platform/errors.h"
#include "records/trusted_files.h"

namespace qz::lifecycle {
namespace {

constexpr auto stop_limit = 15s;  // for a service to take the order to stop, and again to do so

Result<> check(std::string_view name) {
    const auto config = platform::service_config(name);
    if (!config && is_gone(config.error())) return {};
    if (!config) return fail(fmt::format("QueryServiceConfig {}: {}", name, config.error().text));
    const auto image = classify_registration(*config, setup::install_dir());
    if (!image) return fail(fmt::format("launch path {}: {}", name, image.error().text));
    if (auto trusted = setup::acl::retain_policy(*image, {}); !trusted)
        return fail(fmt::format("служба {}: провенанс образа: {}", name, trusted.error().text));
    return {};
}

Result<> stop(install::Services& pc, std::string_view name) {
    const auto status = pc.status(name);
    if (!status || !status->process || !pc.hold(status->process)) return {};
    const auto has_ended = [&] { return pc.has_ended(status->process); };
    if (*install::poll_until(pc, stop_limit, [&] { return pc.stop(name) || has_ended(); }) &&
        *install::poll_until(pc, stop_limit, has_ended))
        return {};
    diag("служба {} не остановилась сама и завершается принудительно", name);
    return install::kill_service(pc, status->process);
}

Result<> retire(install::Services& pc, std::string_view name) {
    if (auto stopped = stop(pc, name); !stopped) return stopped;
    const auto removed = platform::remove_service(name);
    return removed || is_gone(removed.error()) ? Result<>() : fail("DeleteService: " + removed.error().text);
}

}  // namespace

Result<> check_services() {
    for (const auto name : product::service_names)
        if (auto ours = check(name); !ours) return ours;
    return {};
}

Result<> retire_services() {
    const auto pc = install::services_of_this_pc();
    for (const auto name : product::service_names)
        if (auto retired = retire(*pc, name); !retired) return retired;
    if (auto confirmed = confirm_unregistered(); !confirmed) return confirmed;
    return end_service_manager();
}

}  // namespace qz::lifecycle
