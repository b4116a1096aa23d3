// The windows that an installation closed, and how far opening them again has come. The installer writes the plan
// before it closes them; the service works through it.
#pragma once
#include <vector>

#include "platform/files.h"
#include "records/window_target.h"

namespace qz::records {

struct RelaunchPlan {
    enum class Stage {
        Prepared,  // how the installation ends is not known yet
        Forward,   // open `planned`
        Rollback,  // open `original`
        Cancelled,
    };
    struct Job {
        enum class Phase {
            Pending,
            Claimed,  // an attempt has begun, and its end was not recorded
            Spawned,
            Stopped,  // given up
        };
        WindowTarget target;
        std::uint8_t tries = 0;
        std::uint64_t next = 0;  // Unix seconds; no attempt before
        Phase phase = Phase::Pending;
        bool operator==(const Job&) const = default;
    };

    std::uint8_t version = 2;
    ByteArray<16> nonce{};      // the installation's
    std::uint64_t created = 0;  // Unix seconds
    Stage stage = Stage::Prepared;
    std::vector<WindowTarget> original, planned;  // open before it, and to be open after it
    std::vector<Job> jobs;                        // one for each window of the stage, in their order
    std::optional<WindowTarget> initial;          // the one that asked for the installation

    bool operator==(const RelaunchPlan&) const = default;
};

inline constexpr std::size_t most_windows = 64;  // in each list
inline constexpr std::uint8_t most_tries = 3;

std::vector<RelaunchPlan::Job> jobs_for(const std::vector<WindowTarget>& windows, std::uint64_t created);
bool is_valid(const RelaunchPlan& plan);

// Gives a prepared plan its stage, and with it the jobs.
Result<> settle(RelaunchPlan& plan, RelaunchPlan::Stage stage);

// Whoever reads the plan to change it holds this lock until it is written. Waits up to 3 s for it.
Result<platform::Handle> lock_relaunch_plan(const platform::Path& state_dir);
bool has_relaunch_plan(const platform::Path& state_dir);
// Nothing when there is none; a plan that is not valid is a failure.
Result<std::optional<RelaunchPlan>> read_relaunch_plan(const platform::Path& state_dir);
Result<> write_relaunch_plan(const platform::Path& state_dir, const RelaunchPlan& plan);

}  // namespace qz::records
