// Programs in the install folder that are not in their place yet, or no more.
#pragma once
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace qz::lifecycle {

inline constexpr std::string_view staged_prefix = ".qz-install-";

inline std::string staged_name(const ByteArray<16>& nonce) { return std::string(staged_prefix) + to_hex(nonce); }
inline bool is_staged(std::string_view name) {
    return name.starts_with(staged_prefix) && name.size() == staged_prefix.size() + 32 &&
           name.find_first_not_of("0123456789abcdef", staged_prefix.size()) == name.npos;
}

}  // namespace qz::lifecycle
