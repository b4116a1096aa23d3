#include "lifecycle/leftovers.h"

#include <unistd.h>

#include "base/product.h"
#include "diag/log.h"
#include "lifecycle/install_seal.h"
#include "lifecycle/registration.h"
#include "platform/errors.h"
#include "records/trusted_files.h"

namespace qz::lifecycle {
namespace {

constexpr auto end_limit = 10s;  // for one that makes room to stop by itself: its manager must not take it for a crash

// Whether it ended. A busy one stays, as does one that can't be asked.
bool end_one(const platform::Process& service) {
    const auto seal = request_install_seal(service);
    if (!seal || *seal != Seal::yielded) return false;
    return service.wait(end_limit) || (terminate_legacy_host(service) && service.ended());
}

}  // namespace

void end_leftover_services() {
    const auto registered = platform::service_status(product::service_names.front());
    if (!registered && registered.error().code != platform::service_missing)
        return diag("зомби-реапинг пропущен: {}", registered.error().code == platform::service_doomed
                                                      ? "регистрация службы в pending-delete"
                                                      : "статус службы не проверен: " + registered.error().text);
    const std::uint32_t own = getpid(), current = registered ? registered->process : 0;
    const auto folder = setup::install_dir();
    int ended = 0, left = 0;
    for (const auto& each : platform::processes()) {
        // Neither of the two, nor a helper of theirs.
        const auto is_current = [&](std::uint32_t id) { return id == own || (current && id == current); };
        if (!service_image_name(each.name) || is_current(each.id) || is_current(each.parent)) continue;
        const auto service = platform::Process::hold(each.id);
        const auto image = service ? service->image() : std::unexpected(service.error());
        if (image && image->parent_path() == folder) ++(end_one(*service) ? ended : left);
    }
    if (ended || left) diag("зомби service-процессы прежних поколений: завершено {}, не завершено {}", ended, left);
}

}  // namespace qz::lifecycle
