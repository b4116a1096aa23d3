// What the owner of this PC has settled about reaching it (records/settings.h).
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "platform/files.h"

namespace qz {

std::uint8_t idle_limit(const platform::Path& state_dir);   // minutes without activity until a session ends; 0: never
std::uint8_t access_mode(const platform::Path& state_dir);  // proto::policy::choice::AccessMode
bool lock_on_end(const platform::Path& state_dir);          // lock this PC after the last session
bool auto_update(const platform::Path& state_dir);          // install updates without being asked

// Files from other PCs: whether any are received, and up to how many bytes.
bool files_allowed(const platform::Path& state_dir);
std::uint64_t file_limit(const platform::Path& state_dir);

// Rights (proto/policy.h) of a session that a password lets in, and of one that the person lets in. Consent to view
// only is level 1.
std::uint32_t access_profile(const platform::Path& state_dir);
std::uint32_t level_profile(std::uint8_t level, const platform::Path& state_dir);
std::uint32_t consent_flags_profile(std::uint32_t chosen, const platform::Path& state_dir);  // of those he chose

// The devices that may ask at all, by their keys: nine digits of a number, or the hexadecimal digits of a device key.
// An empty list allows everybody.
std::vector<std::string> load_acl(const platform::Path& state_dir);
std::string acl_key(std::string_view entry);
bool acl_allows(const std::vector<std::string>& list, std::string_view key);
// The keys in the text of such a list; nothing when it has entries but none that is a key. Don't save that.
std::optional<std::vector<std::string>> acl_keys(std::string_view text);

// The pass that local programs show to the service; zeros when there is none.
ByteArray<32> gate_token(const platform::Path& state_dir);

namespace invite {

inline constexpr std::string_view nameless = "коллега";  // who gives no name

// The name that an invitation carries, fit to be shown.
std::string clean_name(std::string_view name);

}  // namespace invite
}  // namespace qz
