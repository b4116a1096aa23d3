// The services of this PC as an installer sees them: their registrations, and the processes behind them. Tests put a PC
// of their own in its place (fake_services.h).
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "lifecycle/install_seal.h"
#include "platform/service_manager.h"

namespace qz::install {

class Services {
public:
    virtual ~Services() = default;

    // As in platform/service_manager.h.
    virtual Result<platform::ServiceConfig> config(std::string_view name) = 0;
    virtual Result<platform::ServiceStatus> status(std::string_view name) = 0;
    virtual Result<> create(std::string_view name, const platform::ServiceConfig& config) = 0;
    virtual Result<> configure(std::string_view name, const platform::ServiceConfig& config) = 0;
    virtual Result<> remove(std::string_view name) = 0;
    virtual Result<> start(std::string_view name) = 0;
    virtual Result<> stop(std::string_view name) = 0;

    // Makes sure that the service manager runs, and that it is the installed one. It starts its services by itself.
    virtual Result<> run_manager(bool on_trial) = 0;
    virtual Result<> end_manager() = 0;  // for good

    // From now on the number means this very process, however long ago it ended.
    virtual Result<> hold(std::uint32_t process) = 0;
    virtual bool has_ended(std::uint32_t process) = 0;
    virtual Result<> kill(std::uint32_t process) = 0;
    virtual bool runs(std::uint32_t process, const platform::Path& program) = 0;  // the very file that lies there now
    virtual Result<lifecycle::Seal> ask_for_room(std::uint32_t process) = 0;
    virtual bool is_busy(std::uint32_t process) = 0;   // it would refuse
    virtual bool is_ready(std::uint32_t process) = 0;  // to be asked for room

    // What a service has started for its own work in people's sessions; held.
    virtual std::vector<std::uint32_t> helpers_of(std::uint32_t process) = 0;

    virtual void pause(Clock::duration time) = 0;
};

std::unique_ptr<Services> services_of_this_pc();

// Looks again and again, and a last time when `limit` has passed: whether `condition` came true. A failure of it ends
// the wait.
template <class Condition>
Result<bool> poll_until(Services& pc, Clock::duration limit, Condition condition) {
    for (const auto end = Clock::now() + limit;; pc.pause(100ms)) {
        const bool last = Clock::now() >= end;
        const Result<bool> now = condition();
        if (!now || *now || last) return now;
    }
}

}  // namespace qz::install
