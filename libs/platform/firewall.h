// The PC's firewall. Here its rules are only written down, in the registry key "Firewall": opening a port is left
// to the person who runs the PC.
#pragma once
#include <string_view>

#include "base/result.h"
#include "platform/places.h"

namespace qz::platform {

// Lets `program` receive UDP datagrams from the local network. Nothing happens when the rule is there.
Result<> allow_incoming(std::string_view rule, const Path& program);
Result<> forget_incoming();  // takes all these rules back

}  // namespace qz::platform
