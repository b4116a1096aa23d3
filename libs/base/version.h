// Versions of this system's programs, as their texts order them: 0.72a24 < 0.72b1 < 0.72 < 0.73a1 < 1.0.
#pragma once
#include <compare>
#include <cstdint>
#include <optional>
#include <string_view>

namespace qz {

struct Version {
    enum class Stage { alpha, beta, release };
    std::uint16_t major_number, minor_number;
    Stage stage;
    std::uint16_t stage_number;  // 0 for a release

    auto operator<=>(const Version&) const = default;
};

// Each version has a single text; nothing for any other.
std::optional<Version> parse_version(std::string_view text);

// False also when one of them is no version.
bool is_newer(std::string_view version, std::string_view than);

}  // namespace qz
