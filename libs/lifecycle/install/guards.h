// What forbids an installation before anything is changed.
#pragma once
#include "lifecycle/install/transaction.h"

namespace qz::install {

// Moves aside whatever lies under the name of one of our programs, or of the install lock, and can't be that.
void move_squatters_aside(const platform::Path& install_dir, const platform::Handle& folder);

// Nobody is led back to an older version. `committed`: what the last installation that was completed had put there.
Result<> refuse_downgrade(const platform::Path& install_dir,
                          const std::optional<records::InstallJournal::Facts>& committed);

}  // namespace qz::install
