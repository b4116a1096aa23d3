// Ports of this PC that lead to the network of the specialist's session.
#pragma once
#include "tunnel/forwards.h"

namespace qz::host {

struct Host;

// Takes a connection to such a port into the session that the specialist looks at; without one it is closed.
void carry(Host& host, tunnel::Connection connection, const tunnel::Forward& forward);

}  // namespace qz::host
