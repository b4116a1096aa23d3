#include "lifecycle/leftovers.h"

#include <unistd.h>

#include "base/product.h"
#include "diag/log.h"
#include "lifecycle/install_seal.h"
#include "lifecycle/registration.h"
#include "lifecycle/running_programs.h"
#include "platform/errors.h"

namespace qz::lifecycle {
namespace {

constexpr auto end_limit = 10s;  // for one that makes room to stop by itself: its manager must not take it for a crash

// False when it stays: it is busy, or can't be asked.
bool end_service(const platform::Process& service) {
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
    int ended = 0, left = 0;
    for (const auto& [program, parent, name] : running_programs()) {
        // Neither the registered one, nor a helper of its or ours.
        if (!service_image_name(name) || parent == own) continue;
        if (current && (program.id() == current || parent == current)) continue;
        ++(end_service(program) ? ended : left);
    }
    if (ended || left) diag("зомби service-процессы прежних поколений: завершено {}, не завершено {}", ended, left);
}

}  // namespace qz::lifecycle
