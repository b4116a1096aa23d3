// What changes about how this PC meets others, without anybody's command.
#pragma once
#include "host/host.h"

namespace qz::host {

// Tells the programs of this PC by which addresses it can be reached now.
void follow_addresses(Host& host);
// A session over the old port goes on to its end. One that was taken may be free by now.
void follow_port_setting(Host& host);

}  // namespace qz::host
