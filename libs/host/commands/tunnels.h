// Ports of this PC that lead to the network of the PC in a specialist's session.
#pragma once
#include "tunnel/forwards.h"

namespace qz::host {

struct Host;

// Takes a connection to such a port into its session, or closes it.
void carry(Host& host, tunnel::Connection connection, const tunnel::Forward& forward);
// A forwarded port goes with its session, unless that is to come back.
void end_forwards(Host& host);
// It has, under another name.
void restore_forwards(Host& host, std::string_view session, const std::string& renamed);

}  // namespace qz::host
