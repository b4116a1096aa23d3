// A PC whose services and processes exist only in a test. Waiting moves the clock.
#pragma once
#include <functional>
#include <map>
#include <string>

#include "lifecycle/install/services.h"
#include "platform/errors.h"

namespace qz::install {

struct FakeServices final : Services {
    struct Service {
        platform::ServiceConfig config;
        platform::ServiceStatus status;
        bool doomed = false;  // goes with its process
    };
    struct Process {
        platform::Path program;
        std::uint32_t parent = 1;
        bool ready = true, busy = false;        // answers an installer; and how
        bool silent = false, stubborn = false;  // takes no orders; ends only when it is killed
        bool hangs = false;
    };
    std::map<std::string, Service, std::less<>> services;
    std::map<std::uint32_t, Process> processes;
    // What the program of a service does when it is started.
    std::function<void(FakeServices&, Service&)> on_start = [](auto& pc, Service& service) { pc.run(service); };
    std::function<void(FakeServices&)> on_pause = [](auto&) {};
    bool disk_is_full = false, systemd_fails = false;
    std::vector<std::string> done;  // every change, in order
    std::uint32_t next_process = 100;

    void run(Service& service) { run(service, {}); }
    void run(Service& service, Process process) {
        if (process.program.empty())
            process.program = service.config.command.substr(1, service.config.command.size() - 2);
        service.status.state = platform::service_running;
        service.status.process = next_process;
        service.status.controls = platform::answers_questions;
        processes[next_process++] = std::move(process);
    }
    void end(std::uint32_t process) {
        processes.erase(process);
        for (auto& [name, service] : services)
            if (service.status.process == process) service.status = {};
        std::erase_if(services, [](const auto& each) { return each.second.doomed && !each.second.status.process; });
    }

    Result<platform::ServiceConfig> config(std::string_view name) override {
        const auto found = find(name);
        return found ? Result<platform::ServiceConfig>((*found)->config) : fail(found.error());
    }
    Result<platform::ServiceStatus> status(std::string_view name) override {
        const auto found = find(name);
        return found ? Result<platform::ServiceStatus>((*found)->status) : fail(found.error());
    }
    Result<> create(std::string_view name, const platform::ServiceConfig& config) override {
        if (find(name)) return fail("", platform::service_exists);
        if (disk_is_full) return no_room();
        services[note("create ", name)].config = config;
        return {};
    }
    Result<> configure(std::string_view name, const platform::ServiceConfig& config) override {
        const auto found = find(name);
        if (!found) return fail(found.error());
        if (disk_is_full) return no_room();
        note("configure ", name);
        (*found)->config = config;
        return {};
    }
    Result<> remove(std::string_view name) override {
        const auto found = find(name);
        if (!found) return fail(found.error());
        if (disk_is_full) return no_room();
        note("remove ", name);
        if ((*found)->status.process)
            (*found)->doomed = true;
        else
            services.erase(std::string(name));
        return {};
    }
    Result<> start(std::string_view name) override {
        const auto found = find(name);
        if (!found) return fail(found.error());
        if ((*found)->status.process) return fail("", platform::service_runs);
        note("start ", name);
        on_start(*this, **found);
        return {};
    }
    Result<> stop(std::string_view name) override {
        const auto found = find(name);
        if (!found) return fail(found.error());
        const auto process = (*found)->status.process;
        if (!process) return fail("", platform::service_not_running);
        if (processes.at(process).silent) return fail("", platform::service_silent);
        note("stop ", name);
        if (!processes.at(process).stubborn) end(process);
        return {};
    }
    Result<> run_manager(bool) override { return systemd_fails ? fail("") : Result<>(); }
    Result<> end_manager() override {
        note("end ", "manager");
        return {};
    }

    Result<> hold(std::uint32_t process) override {
        return processes.contains(process) ? Result<>() : fail("", platform::gone);
    }
    bool has_ended(std::uint32_t process) override { return !processes.contains(process); }
    Result<> kill(std::uint32_t process) override {
        note("kill ", processes.at(process).program.filename().native());
        end(process);
        return {};
    }
    bool runs(std::uint32_t process, const platform::Path& program) override {
        const auto found = processes.find(process);
        return found != processes.end() && found->second.program == program;
    }
    Result<lifecycle::Seal> ask_for_room(std::uint32_t process) override {
        const auto found = processes.find(process);
        if (found == processes.end()) return lifecycle::Seal::yielded;
        if (!found->second.ready) return lifecycle::Seal::no_barrier;
        if (found->second.busy) return fail("", lifecycle::service_is_busy);
        if (found->second.hangs) return fail("no answer");
        if (!found->second.stubborn) end(process);
        return lifecycle::Seal::yielded;
    }
    bool is_busy(std::uint32_t process) override { return processes.at(process).busy; }
    bool is_ready(std::uint32_t process) override {
        const auto found = processes.find(process);
        return found != processes.end() && found->second.ready;
    }
    std::vector<std::uint32_t> helpers_of(std::uint32_t process) override {
        std::vector<std::uint32_t> helpers;
        for (const auto& [id, each] : processes)
            if (each.parent == process) helpers.push_back(id);
        return helpers;
    }
    void pause(Clock::duration time) override {
        advance_clock(time);
        on_pause(*this);
    }

private:
    static std::unexpected<Error> no_room() { return platform::os_failure("", ENOSPC); }
    Result<Service*> find(std::string_view name) {
        const auto found = services.find(name);
        if (found == services.end()) return fail("", platform::service_missing);
        if (found->second.doomed) return fail("", platform::service_doomed);
        return &found->second;
    }
    std::string note(std::string_view what, std::string_view name) {
        done.push_back(std::string(what) + std::string(name));
        return std::string(name);
    }
};

}  // namespace qz::install
