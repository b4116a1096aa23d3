// What this program carries to install it on the PC.
#pragma once
#include "lifecycle/install/transaction.h"

namespace qz::desktop {

install::Carried carried();

}  // namespace qz::desktop
