#pragma once
#include <optional>
#include <string_view>

namespace qz::text {

struct Phrase {
    std::string_view russian, english;
};

// Found by the whole Russian text only, with its case, spaces and marks.
std::optional<std::string_view> english_of(std::string_view russian);

}  // namespace qz::text
