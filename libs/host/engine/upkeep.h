// What the host looks after twice a second: sessions that have been idle or silent for too long, requests that nobody
// answers, pictures that do not come, what the programs of this PC should know.
#pragma once
#include "host/host.h"

namespace qz::host {

Task<> keep_up(Host& host);

}  // namespace qz::host
