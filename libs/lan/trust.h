// The devices that had sessions with this PC, and under which address or number. When this PC later dials that, its
// user hears whether it is the same device. Kept in the state folder's trusted.txt.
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

// `address` is an IP address without a port, the nine digits of a number that this PC has dialled, or "id:" and those
// of one that has dialled it.
Result<> remember_device(const Path& state_dir, const std::string& address, const PublicKey& device_key);

// Whether it was let in before, from whatever address.
bool is_known_device(const Path& state_dir, const PublicKey& device_key);
std::vector<std::string> known_addresses(const Path& state_dir);
std::vector<std::string> known_devices(const Path& state_dir);  // their fingerprints

// Whether the address or number was last another device's.
bool is_another_device(const Path& state_dir, std::string_view address, const PublicKey& device_key);

// "Знакомое устройство", or a warning: the key has changed, or nobody here knows the address.
std::string lan_trust_note(const Path& state_dir, std::string_view address, const PublicKey& device_key);

}  // namespace qz::lan
