// Services: programs that this PC's service manager (apps/service-manager) starts, watches and starts again.
//
// Registrations are records on disk, so that they can be read and removed while no manager runs. Every call that names
// a service fails with `service_missing` when there is none and with `service_doomed` when it waits for its removal.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/result.h"

namespace qz::platform {

enum ServiceState : std::uint32_t {
    service_stopped = 1,
    service_start_pending = 2,
    service_stop_pending = 3,
    service_running = 4,
};
inline constexpr std::uint32_t own_process_service = 0x10;
inline constexpr std::uint32_t accepts_stop = 1;
inline constexpr std::uint32_t answers_questions = 0x100;

// What a service tells its manager.
struct ServiceReport {
    std::uint32_t type = own_process_service;
    std::uint32_t state = service_stopped;
    std::uint32_t controls = 0;  // which it accepts
    std::uint32_t exit_code = 0, specific_exit_code = 0;
    std::uint32_t checkpoint = 0, wait_hint = 0;  // ms
    bool operator==(const ServiceReport&) const = default;
};
struct ServiceStatus : ServiceReport {
    std::uint32_t process = 0;  // 0: none
};

struct ServiceConfig {
    std::uint32_t type = own_process_service;
    bool automatic = true;  // starts with the manager
    std::string command;    // a program's path in double quotes, and nothing else
    std::string account = "LocalSystem";
    std::string display_name;
    std::vector<std::uint32_t> restart_after;  // ms to wait after the first, second, ... crash of a day; the last stays

    bool operator==(const ServiceConfig&) const = default;
};

Result<> create_service(std::string_view name, const ServiceConfig& config);  // `service_exists`
Result<> configure_service(std::string_view name, const ServiceConfig& config);
Result<ServiceConfig> service_config(std::string_view name);
Result<ServiceStatus> service_status(std::string_view name);
Result<> remove_service(std::string_view name);  // a running one goes once it has stopped

// Both fail when no manager runs, and otherwise return before the service has done it.
Result<> start_service(std::string_view name);
Result<> stop_service(std::string_view name);  // `service_not_running`; `service_silent` when it takes no orders

// The service's own end of its link to the manager.
class ServiceLink {
public:
    // A `question` is answered by a new report from whatever does the service's work, so one that hangs is noticed.
    enum Control : std::uint32_t { stop = 1, interrogate = 4, question = 128 };

    // `handler` answers other controls with 0, or with the number of an error. It runs on the thread of run_service.
    virtual void on_control(std::function<std::uint32_t(std::uint32_t)> handler) = 0;
    virtual void report(const ServiceReport& status) = 0;

protected:
    ~ServiceLink() = default;
};

// Runs `service` on a thread of its own and returns when it has. Fails at once when no manager started this program.
Result<> run_service(std::function<void(ServiceLink&)> service);

}  // namespace qz::platform
