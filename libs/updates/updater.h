// Keeps the Client and the Admin program of this PC current: looks for new releases, fetches them at night or when a
// person asks, and starts their installer when nobody is disturbed. It does one of these at a time.
#pragma once
#include <deque>
#include <functional>

#include "channel/service/program.h"
#include "updates/download.h"
#include "updates/installer.h"
#include "updates/retry_budget.h"

namespace qz::updates {

class Updater {
public:
    // `programs` are those of this PC. All of them hear of what none has asked for.
    Updater(Origin origin, Programs& programs) : origin_(std::move(origin)), everybody_(programs) {}

    // `busy` tells whether an installer would cut somebody off now; `number` is this PC's.
    Task<> run(lifecycle::InstallationGate& gate, std::function<bool()> busy, std::string number);

    // What a program asks for itself. It is told how things stand, and later what came of it.
    void look(const std::shared_ptr<Program>& program);
    void install(const std::shared_ptr<Program>& program);
    // Whether it may ask once more for a release that failed.
    bool may_retry(Role program, std::string_view version) const;

private:
    using Asker = std::shared_ptr<Program>;  // nobody: everybody is told
    struct Waiting {
        ReadyUpdate update;
        bool asked = false;  // it goes at once, otherwise at night
        Asker asker{};
        std::string target{};  // the window that opens afterwards
        Instant not_before{};
    };
    struct Component {
        std::uint8_t number;
        event::UpdateNotice notice{.component = number};
        RetryBudget budget{};
        RetryBudget::Record kept{};  // of it, on the disk
        std::optional<Waiting> ready{};
        std::optional<event::UpdateNotice> failure{};  // people read of it until there is another release
        bool is_untold = false;                        // that failure ended their windows
    };
    struct Job {
        std::vector<std::uint8_t> components;
        bool fetch = false;  // otherwise it only looks
        bool asked = false;
        Asker asker{};
        std::string target{};
    };

    Task<> restore();
    void explain(Component& component);
    std::optional<Job> next_wish();
    std::optional<Job> due();
    bool is_our_time() const;
    bool is_quiet();
    Task<> work(const Job& job);
    Task<> look_for(Component& component, const Result<Cluster>& cluster, const Job& job);
    Task<> fetch(Component& component, const Result<Cluster>& cluster, const Job& job);
    Component* next_to_install();
    Task<> install(Component& component);

    void see(Component& component, const proto::UpdateManifest& release);
    void fail_to_look(const Component& component, const std::string& text, const Job& job);
    void fail(Component& component, Failure failure, const Job& job);
    void tell(Component& component, const Asker& asker);
    void tell(const PackedEvent& event, const Asker& asker);
    Task<> keep_budget(Component& component);

    Component& component(std::uint8_t number) { return components_[number - 1]; }
    Component& component(Role role) { return component(std::uint8_t(role)); }

    const Origin origin_;
    Programs& everybody_;
    std::array<Component, 2> components_{Component{1}, Component{2}};

    std::function<bool()> busy_;
    std::string number_;
    lifecycle::InstallationGate* gate_ = nullptr;
    std::deque<Job> wishes_;
    bool at_work_ = true;
    bool put_off_ = false;  // that an update waits for the end of a session has been logged
    Instant next_look_;
    Clock::duration between_looks_{};
};

}  // namespace qz::updates
