#include "platform/session_bus.h"

#include <systemd/sd-bus.h>

namespace qz::platform {

bool session_bus_answers(Clock::duration limit) {
    const auto end = std::chrono::steady_clock::now() + limit;
    sd_bus* bus = nullptr;
    std::chrono::microseconds left{1};
    for (int step = sd_bus_open_user(&bus); step >= 0 && left.count() > 0 && sd_bus_is_ready(bus) == 0;) {
        left = std::chrono::duration_cast<std::chrono::microseconds>(end - std::chrono::steady_clock::now());
        step = sd_bus_process(bus, nullptr);
        if (step == 0 && left.count() > 0) step = sd_bus_wait(bus, std::uint64_t(left.count()));
    }
    sd_bus_close_unref(bus);
    return left.count() > 0;
}

}  // namespace qz::platform
