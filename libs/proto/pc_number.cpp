/*
 * Picks the digits out of typed or stored text and formats them for display or for logs.
 */
#include "proto/pc_number.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

namespace qz::proto {

std::string digits_of(std::string_view text) {
    std::string digits;
    std::ranges::copy_if(text, std::back_inserter(digits), [](char c) { return c >= '0' && c <= '9'; });
    return digits;
}

std::optional<std::string> digits9(std::string_view text) {
    auto digits = digits_of(text);
    return digits.size() == 9 ? std::optional(std::move(digits)) : std::nullopt;
}

// Needs at least six digits, as substr throws beyond the end; digits9 supplies nine.
std::string grouped_number(std::string_view digits) {
    return fmt::format("{} {} {}", digits.substr(0, 3), digits.substr(3, 3), digits.substr(6));
}

// With three digits or fewer only the stars are returned, since the tail would be the whole
// number.
std::string masked_number(std::string_view number) {
    const auto digits = digits_of(number);
    return "***" + (digits.size() > 3 ? digits.substr(digits.size() - 3) : "");
}

}  // namespace qz::proto
