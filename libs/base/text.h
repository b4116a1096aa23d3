// Checking, trimming and cutting UTF-8 texts. Cuts fall between characters; every result is part of the argument.
#pragma once
#include <cstddef>
#include <string_view>

namespace qz {

bool is_utf8(std::string_view text);
std::string_view trim(std::string_view text);  // without white space at both ends
std::string_view first_chars(std::string_view text, std::size_t count);
std::string_view first_bytes(std::string_view text, std::size_t size);  // at most so many, whole characters

}  // namespace qz
