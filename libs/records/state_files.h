// The small files of the service's state folder (platform::default_state_dir): settings, policies, keys, records.
#pragma once
#include <array>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/files.h"

namespace qz::secure_state {

// The only ones that every program on this PC may read.
inline constexpr std::array<std::string_view, 5> readable_files{"gate", "public_id.txt", "control.cert.der",
                                                                "server.ed25519.pub", "relay.cert.der"};

// Only the service may read these, and the settings (records/settings.h).
inline constexpr std::array<std::string_view, 12> private_files{"device.key",
                                                                "device.machine",
                                                                "access.hash",
                                                                "access.factor",
                                                                "trusted.txt",
                                                                "sent-away.bin",
                                                                "directory.bin",
                                                                "update-directory.bin",
                                                                "update-client-proven.bin",
                                                                "update-admin-proven.bin",
                                                                "update-blocked-client.v1.json",
                                                                "update-blocked-admin.v1.json"};

// Replaces the whole file; what is none is moved aside. Whoever reads it, and whenever this process ends, finds the old
// or the new content. Waits for the disk, some 10 ms.
Result<> write(const platform::Path& file, ByteView content);
inline Result<> write(const platform::Path& file, std::string_view text) { return write(file, as_bytes(text)); }

// The same in a folder that the caller holds open. A launch record is written under a draft name of its own kind.
enum class Kind { state_file, launch_record };
Result<> publish(const platform::Handle& folder, const std::string& name, ByteView content,
                 Kind kind = Kind::state_file);

}  // namespace qz::secure_state
