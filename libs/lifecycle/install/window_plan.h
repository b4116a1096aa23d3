// The windows that an installation closes, and which the service opens again when it is done.
#pragma once
#include <optional>

#include "records/relaunch_plan.h"

namespace qz::install {

// Whose window a program of `user` is; also where no service manager tells yet who is logged on.
Result<platform::WindowIdentity> identity_of(std::uint32_t user);

// The installed windows that are open now, each once, and those that an interrupted installation left closed.
// `initiator`: the window that asked for the installation. Fails when there are too many to open again.
Result<records::RelaunchPlan> plan_windows(const platform::Path& state_dir, const ByteArray<16>& transaction,
                                           const std::optional<records::WindowTarget>& initiator);

// Before they are closed. An older plan goes.
Result<> write_window_plan(const platform::Path& state_dir, const records::RelaunchPlan& plan);

// Whether everybody whose windows are to be opened is known to be logged on. A new service manager has to find that
// out.
bool knows_people(const records::RelaunchPlan& plan);

// How the installation ended: from now on the service works by the plan.
Result<> settle_window_plan(const platform::Path& state_dir, const ByteArray<16>& transaction,
                            records::RelaunchPlan::Stage stage);

}  // namespace qz::install
