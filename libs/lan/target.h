// What the specialist types to reach a PC of the local network: an address or a name, with a port or without.
#pragma once
#include <string>
#include <string_view>

#include "lan/addresses.h"

namespace qz::lan {

// Digits and blanks alone are a PC's number; nine digits may have dashes between them, too.
bool is_lan_target(std::string_view text);

// Takes up to 4 s to look up a name.
Task<Result<Endpoint>> resolve_target(std::string text);

}  // namespace qz::lan
