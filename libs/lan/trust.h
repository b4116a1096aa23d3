// The devices that were let into sessions with this PC over the local network, and from which address. When this PC
// later dials that address, its user hears whether it is the same device. Kept in the state folder's trusted.txt.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "platform/places.h"
#include "proto/keys.h"

namespace qz::lan {

using platform::Path;
using proto::PublicKey;

// 16 hexadecimal digits that stand for a device key, also in the list of allowed devices.
std::string device_fingerprint(const PublicKey& device_key);

// `address` is an IP address without a port.
Result<> remember_device(const Path& state_dir, const std::string& address, const PublicKey& device_key);

// Whether it was let in before, from whatever address.
bool is_known_device(const Path& state_dir, const PublicKey& device_key);
std::vector<std::string> known_addresses(const Path& state_dir);

// "Знакомое устройство", a warning that the key has changed, or nothing for an unknown address.
std::string lan_trust_note(const Path& state_dir, std::string_view address, const PublicKey& device_key);

}  // namespace qz::lan
