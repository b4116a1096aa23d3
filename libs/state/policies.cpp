#include "state/policies.h"

#include <algorithm>

#include "base/text.h"
#include "proto/policy.h"
#include "records/settings.h"
#include "state/file_limits.h"

namespace qz {
namespace {

using namespace proto::policy;
using platform::Path;

bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_letter(char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }

}  // namespace

std::uint8_t idle_limit(const Path& state_dir) {
    return settings::read_number<std::uint8_t>(state_dir, settings::idle_limit);
}

std::uint8_t access_mode(const Path& state_dir) {
    return std::min<std::uint8_t>(settings::read_number<std::uint8_t>(state_dir, settings::access_mode),
                                  choice::password_only);
}

bool lock_on_end(const Path& state_dir) { return settings::read(state_dir, settings::lock_on_end) == "1"; }
bool auto_update(const Path& state_dir) { return settings::read(state_dir, settings::auto_update) == "1"; }
bool files_allowed(const Path& state_dir) { return settings::read(state_dir, settings::files_allowed) != "0"; }

std::uint64_t file_limit(const Path& state_dir) {
    const auto text = settings::read(state_dir, settings::file_limit);
    if (text == "legacy") return std::uint64_t(2) << 30;  // the only form of 2048
    const auto megabytes = to_number<std::uint64_t>(text);
    return megabytes && megabytes != 2048 && std::ranges::count(file_limits, *megabytes) ? *megabytes << 20 : 0;
}

std::uint32_t access_profile(const Path& state_dir) {
    const auto text = settings::read(state_dir, settings::access_profile);
    return text == settings::access_profile.refused ? 0 : sound_choice(to_number<std::uint32_t>(text).value_or(0));
}

std::uint32_t level_profile(std::uint8_t level, const Path& state_dir) {
    const auto profile = access_profile(state_dir);
    if (level == 1) return (profile & no_sound) | view;
    if (!profile) return 0;
    auto rights = view | control | (profile & (tunnels | network_tunnels | processes | no_sound));
    constexpr std::uint32_t no_files = no_files_in | no_files_out;
    if (profile & files && (profile & no_files) != no_files) rights |= profile & (files | no_files);
    if (profile & clipboard) rights |= profile & (clipboard | no_clipboard_files);
    return rights;
}

std::uint32_t consent_flags_profile(std::uint32_t chosen, const Path& state_dir) {
    return within(chosen | view, level_profile(0, state_dir));
}

std::vector<std::string> load_acl(const Path& state_dir) {
    auto keys = acl_keys(settings::read(state_dir, settings::allowed_devices));
    // No key can equal this one: nobody is allowed.
    return keys ? std::move(*keys) : std::vector<std::string>{"!недоверенная-политика-deny-all!"};
}

std::string acl_key(std::string_view entry) {
    std::string plain, hex;
    std::ranges::copy_if(entry, std::back_inserter(plain), [](char c) { return is_digit(c) || is_letter(c); });
    if (plain.size() == 9 && std::ranges::all_of(plain, is_digit)) return plain;
    for (char c : plain)
        if (is_digit(c) || (c | 0x20) <= 'f') hex += is_digit(c) ? c : char(c & ~0x20);
    return hex;
}

bool acl_allows(const std::vector<std::string>& list, std::string_view key) {
    return list.empty() || std::ranges::find(list, key) != list.end();
}

std::optional<std::vector<std::string>> acl_keys(std::string_view text) {
    std::vector<std::string> keys;
    bool has_entries = false;
    while (!text.empty()) {
        const auto entry = trim(next_line(text));
        if (entry.empty() || entry.starts_with('#')) continue;
        has_entries = true;
        if (auto key = acl_key(entry); !key.empty()) keys.push_back(std::move(key));
    }
    if (has_entries && keys.empty()) return std::nullopt;
    return keys;
}

ByteArray<32> gate_token(const Path& state_dir) {
    ByteArray<32> token{};
    const auto content = platform::read_plain_file(state_dir / "gate", 33);
    if (content && content->size() == token.size()) std::ranges::copy(*content, token.begin());
    return token;
}

std::string invite::clean_name(std::string_view name) {
    auto shown = person_name(name);
    return shown.empty() ? std::string(nameless) : shown;
}

}  // namespace qz
