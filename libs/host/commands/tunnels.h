// Ports of this PC that lead to the network of the PC in a specialist's session.
#pragma once
#include <string>
#include <string_view>

namespace qz::host {

struct Host;

// A forwarded port goes with its session, unless that is to come back.
void end_forwards(Host& host);
// It has, under another name.
void restore_forwards(Host& host, std::string_view session, const std::string& renamed);

}  // namespace qz::host
