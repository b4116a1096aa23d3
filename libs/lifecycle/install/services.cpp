/*
 * Carries out an installer's requests on the real PC. Registrations go straight to the platform's
 * service functions and the service manager to lifecycle, while questions about a process go to a
 * handle kept in one map. hold and helpers_of fill that map, and the others look a number up with
 * at(), which throws for one that was not held before. Nothing is taken out while the object
 * lives, so a number keeps its first meaning.
 */
#include "lifecycle/install/services.h"

#include <map>
#include <thread>

#include "lifecycle/registration.h"
#include "lifecycle/running_programs.h"
#include "lifecycle/service_manager.h"
#include "platform/pipes.h"

namespace qz::install {
namespace {

class ThisPc final : public Services {
public:
    Result<platform::ServiceConfig> config(std::string_view name) override { return platform::service_config(name); }
    Result<platform::ServiceStatus> status(std::string_view name) override { return platform::service_status(name); }
    Result<> create(std::string_view name, const platform::ServiceConfig& config) override {
        return platform::create_service(name, config);
    }
    Result<> configure(std::string_view name, const platform::ServiceConfig& config) override {
        return platform::configure_service(name, config);
    }
    Result<> remove(std::string_view name) override { return platform::remove_service(name); }
    Result<> start(std::string_view name) override { return platform::start_service(name); }
    Result<> stop(std::string_view name) override { return platform::stop_service(name); }
    Result<> run_manager(bool on_trial) override { return lifecycle::run_service_manager(on_trial); }
    Result<> end_manager() override { return lifecycle::end_service_manager(); }

    Result<> hold(std::uint32_t process) override {
        // The first handle stays: by now the system may have given the number to another process.
        if (held_.contains(process)) return {};
        auto held = platform::Process::hold(process);
        if (!held) return fail(held.error());
        held_.emplace(process, std::move(*held));
        return {};
    }
    bool has_ended(std::uint32_t process) override { return held_.at(process).ended(); }
    Result<> kill(std::uint32_t process) override { return held_.at(process).kill(); }
    bool runs(std::uint32_t process, const platform::Path& program) override { return held_.at(process).runs(program); }
    Result<lifecycle::Seal> ask_for_room(std::uint32_t process) override {
        return lifecycle::request_install_seal(held_.at(process));
    }
    bool is_busy(std::uint32_t process) override { return lifecycle::is_busy(held_.at(process)); }
    bool is_ready(std::uint32_t process) override {
        // The connection is only a probe and closes on return; any failure to connect counts as
        // not ready.
        Loop loop;
        return platform::connect_pipe(loop, lifecycle::barrier_pipe(process), held_.at(process)).has_value();
    }

    std::vector<std::uint32_t> helpers_of(std::uint32_t process) override {
        std::vector<std::uint32_t> helpers;
        for (auto& [program, parent, name] : lifecycle::running_programs()) {
            // Both must hold: a child of this very process, and the name of a service image. What
            // people started themselves has another parent.
            if (parent != process || !lifecycle::service_image_name(name)) continue;
            helpers.push_back(program.id());
            // If the number is held already, emplace keeps the older handle; the number is in the
            // result all the same.
            held_.emplace(program.id(), std::move(program));
        }
        return helpers;
    }

    void pause(Clock::duration time) override { std::this_thread::sleep_for(time); }

private:
    std::map<std::uint32_t, platform::Process> held_;
};

}  // namespace

std::unique_ptr<Services> services_of_this_pc() { return std::make_unique<ThisPc>(); }

}  // namespace qz::install
