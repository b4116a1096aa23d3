// Checking, trimming and cutting UTF-8 texts, and the numbers in them. Cuts fall between characters; what comes back as
// a view is part of the argument.
#pragma once
#include <charconv>
#include <concepts>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace qz {

bool is_utf8(std::string_view text);
std::string_view trim(std::string_view text);  // without white space at both ends
// Leaves out or replaces U+0000 to U+001F and U+007F to U+009F.
std::string without_controls(std::string_view text, std::string_view instead = {});
// What somebody calls himself, fit to stand beside the program's own words: one line of at most 40 characters without
// anything invisible that turns or breaks it, and without quotation marks, in which it is shown. May be empty.
std::string person_name(std::string_view claimed);
std::string to_utf8(std::string text);          // bytes that are none become U+FFFD
std::string lower_case(std::string_view text);  // of UTF-8, letter by letter in every script
bool longer_than(std::string_view text, std::size_t chars);
std::string_view first_chars(std::string_view text, std::size_t count);
std::string_view first_bytes(std::string_view text, std::size_t size);  // at most so many, whole characters
std::string_view next_line(std::string_view& text);                     // taken off the text, without its end

// Decimal digits, with white space around them and a "+" before them at most.
template <std::unsigned_integral T>
std::optional<T> to_number(std::string_view text) {
    text = trim(text);
    if (text.starts_with('+')) text.remove_prefix(1);
    T value;
    const auto* end = text.data() + text.size();
    if (std::from_chars(text.data(), end, value) != std::from_chars_result{end, {}}) return std::nullopt;
    return value;
}

}  // namespace qz
