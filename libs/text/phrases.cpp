#include "text/phrases.h"

#include <algorithm>
#include <array>

namespace qz::text {
namespace {

constexpr bool before(std::string_view a, std::string_view b) {
    return a.size() != b.size() ? a.size() < b.size() : a < b;
}

constexpr auto phrases = [] {
    auto rows = std::to_array<Phrase>({
#include "text/phrases/admin.inc"
#include "text/phrases/client.inc"
#include "text/phrases/service.inc"
    });
    std::ranges::sort(rows, before, &Phrase::russian);
    return rows;
}();

}  // namespace

std::optional<std::string_view> english_of(std::string_view russian) {
    const auto* found = std::ranges::lower_bound(phrases, russian, before, &Phrase::russian);
    if (found == phrases.end() || found->russian != russian) return std::nullopt;
    return found->english;
}

}  // namespace qz::text
