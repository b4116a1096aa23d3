// Keeps the Client and the Admin program of this PC current: looks for new releases, fetches them at night or when a
// person asks, and starts their installer when nobody is disturbed. It does one of these at a time.
#pragma once
#include <functional>

#include "channel/eye.h"
#include "lifecycle/installation_gate.h"
#include "updates/download.h"
#include "updates/installer.h"
#include "updates/retry_budget.h"

namespace qz::updates {

class Updater {
public:
    // `programs` are those of this PC. All of them hear of what none has asked for.
    Updater(Origin origin, Eyes& programs) : origin_(std::move(origin)), everybody_(programs) {}

    // `busy` tells whether an installer would cut somebody off now; `number` is this PC's.
    Task<> run(lifecycle::InstallationGate& gate, std::function<bool()> busy, std::string number);

    // What a program asks for itself. It is told how things stand, and later what came of it.
    void look(const std::shared_ptr<Eye>& program);
    void install(const std::shared_ptr<Eye>& program);
    // Whether it may ask once more for a release that failed: no installer has touched this PC then.
    bool may_retry(Role program, std::string_view version) const;

private:
    using Asker = std::shared_ptr<Eye>;  // nobody: everybody is told
    struct Waiting {
        ReadyUpdate update;
        bool asked = false;  // it goes at once, otherwise at night
        Asker asker{};
        std::string target{};  // the window that opens afterwards
        Instant not_before{};
    };
    struct Program {
        std::uint8_t component;
        event::UpdateNotice notice{.component = component};
        RetryBudget budget{};
        std::optional<Waiting> ready{};
        std::optional<event::UpdateNotice> failure{};  // for good; people read of it until there is a newer release
        std::optional<std::string> retryable{};
    };
    struct Job {
        std::vector<std::uint8_t> components;
        bool fetch = false;  // otherwise it only looks
        bool asked = false;
        Asker asker{};
        std::string target{};
    };

    Task<> restore();
    std::optional<Job> due();
    Task<> work(const Job& job);
    Task<> look_for(Program& program, const Result<Cluster>& cluster, const Job& job);
    Task<> fetch(Program& program, const Result<Cluster>& cluster, const Job& job);

    bool is_quiet();
    Program* next_to_install();
    Task<> install(Program& program);
    Task<> watch(Program& program, Installer installer, std::uint64_t attempt);

    void tell(const PackedEvent& event, const Asker& asker);
    void tell(Program& program, const Asker& asker);
    Task<> fail(Program& program, Failure failure, const Job& job);
    Task<> keep_budget(const Program& program);
    Program& program_of(std::uint8_t component) { return programs_[component - 1]; }

    const Origin origin_;
    Eyes& everybody_;
    std::array<Program, 2> programs_{Program{1}, Program{2}};

    std::function<bool()> busy_;
    lifecycle::InstallationGate* gate_ = nullptr;
    std::optional<Job> wish_;
    bool at_work_ = true;
    bool put_off_ = false;  // that an update waits for the end of a session has been logged
    Instant next_look_;
    Clock::duration between_looks_{};
};

}  // namespace qz::updates
