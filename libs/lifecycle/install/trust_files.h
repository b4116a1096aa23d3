// The servers' certificates and keys, which the service trusts: every installation puts those of its own build into the
// state folder.
#pragma once
#include "lifecycle/install/transaction.h"

namespace qz::install {

// Changes nothing. Others than this build's are refused, unless they may be replaced.
Result<> check_trust_files(const platform::Path& state_dir, bool may_replace);

// Copies of replaced ones stay beside them, for administrators and for the way back.
Result<> write_trust_files(const Transaction& installation);

// Puts back what that installation replaced, and this PC's key in the form that the old service knows. Without its own
// ones that can't be reached at all.
Result<> restore_trust_files(const Transaction& last);
// The copy of this PC's key that this takes is not for administrators.
void forget_old_key(const platform::Path& state_dir);

}  // namespace qz::install
