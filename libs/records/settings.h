// What the owner of this PC has settled: one small file each in the state folder, read again every time. A new setting
// is a line here, and a name in `all`: the state folder protects these files.
#pragma once
#include <array>
#include <string>
#include <string_view>

#include "base/text.h"
#include "platform/files.h"

namespace qz::settings {

struct Setting {
    std::string_view file;
    std::string_view usual;    // what counts when there is no file,
    std::string_view refused;  // and when it is not to be trusted: in most cases the strictest value
};

inline constexpr Setting access_mode{"access_mode", "0", "0"};
inline constexpr Setting access_profile{"access_profile", "15", "none"};
inline constexpr Setting account_user{"account_user", "", "0"};  // who signed in to an organisation (state/org_creds.h)
inline constexpr Setting allowed_devices{"allowed.txt", "", "!"};
inline constexpr Setting allowed_subnets{"lan_allow", "", "!"};
inline constexpr Setting auto_update{"auto_update", "1", "0"};
inline constexpr Setting file_limit{"file_limit_mb", "legacy", "deny"};
inline constexpr Setting files_allowed{"files_ok", "1", "0"};
inline constexpr Setting idle_limit{"idle_min", "15", "1"};
inline constexpr Setting lan_direct{"lan-direct", "on", "off"};
inline constexpr Setting lan_discovery{"lan-discovery", "on", "off"};
inline constexpr Setting lan_only{"lan-only", "off", "on"};
inline constexpr Setting lan_port{"lan-port", "47230", "47230"};
inline constexpr Setting lock_on_end{"lock_on_end", "0", "1"};
inline constexpr Setting sound_device{"sound-capture", "", ""};

inline constexpr std::array all{access_mode,   access_profile, account_user,  allowed_devices, allowed_subnets,
                                auto_update,   file_limit,     files_allowed, idle_limit,      lan_direct,
                                lan_discovery, lan_only,       lan_port,      lock_on_end,     sound_device};

// Without white space around it. A refusal is logged, the same one at most every ten minutes.
std::string read(const platform::Path& state_dir, const Setting& setting);
// The usual value for a text that is no such number.
template <class T>
T read_number(const platform::Path& state_dir, const Setting& setting) {
    return to_number<T>(read(state_dir, setting)).value_or(*to_number<T>(setting.usual));
}

Result<> write(const platform::Path& state_dir, const Setting& setting, std::string_view text);

}  // namespace qz::settings
