// Switching on a PC of the local network by its network card's address, which it told in an earlier session.
#pragma once
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/loop.h"
#include "base/result.h"
#include "lan/addresses.h"
#include "platform/places.h"

namespace qz::wake {

using Mac = ByteArray<6>;

Bytes magic_packet(const Mac& mac);
Result<> send_magic(Loop& loop, const Mac& mac);  // to all PCs of its networks

// Of this PC's card: the one by which it reaches others, and no virtual one when there is another.
std::optional<Mac> local_mac();
std::optional<Mac> card_of(const std::vector<platform::Adapter>& adapters, const std::optional<lan::Address>& address);

// Keeps the address of the PC with that number, in the state folder's "wake".
Result<> remember(const platform::Path& state_dir, const std::string& number, const Mac& mac);

}  // namespace qz::wake
