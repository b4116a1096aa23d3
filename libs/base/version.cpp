#include "base/version.h"

#include <algorithm>
#include <charconv>

namespace qz {
namespace {

// One to four digits, without a zero in front.
std::optional<std::uint16_t> parse_number(std::string_view text) {
    if (text.empty() || text.size() > 4 || (text.size() > 1 && text[0] == '0')) return std::nullopt;
    if (!std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; })) return std::nullopt;
    std::uint16_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

}  // namespace

std::optional<Version> parse_version(std::string_view text) {
    Version version{0, 0, Version::Stage::release, 0};
    if (const auto letter = text.find_first_of("ab"); letter != text.npos) {
        const auto number = parse_number(text.substr(letter + 1));
        if (!number || *number == 0) return std::nullopt;
        version.stage = text[letter] == 'a' ? Version::Stage::alpha : Version::Stage::beta;
        version.stage_number = *number;
        text = text.substr(0, letter);
    }
    const auto dot = text.find('.');
    if (dot == text.npos) return std::nullopt;
    const auto major = parse_number(text.substr(0, dot)), minor = parse_number(text.substr(dot + 1));
    if (!major || !minor) return std::nullopt;
    version.major_number = *major;
    version.minor_number = *minor;
    return version;
}

bool is_newer(std::string_view version, std::string_view than) {
    const auto left = parse_version(version), right = parse_version(than);
    return left && right && *left > *right;
}

}  // namespace qz
