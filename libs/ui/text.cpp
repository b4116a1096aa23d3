/*
 * Translates a message as a whole or, where that isn't known, in pieces: the name up to its colon,
 * then each value between commas.
 */
#include "ui/text.h"

namespace qz::ui {
namespace {

std::string translated(std::string_view russian) {
    if (auto whole = text::tr_message(russian); whole != russian) return whole;
    const auto colon = russian.find(": ");
    if (colon == russian.npos) return std::string(russian);
    const auto name = russian.substr(0, colon + 1), shown = text::tr(name);
    if (shown == name) return std::string(russian);
    std::string out(shown);
    std::string_view rest = russian.substr(colon + 2);
    // `before` is what goes in front of the next piece, and empty once none is left. "A: b, c"
    // looks up "A:", then "b" and "c" by themselves; a piece that isn't known stays as it is.
    for (std::string_view before = " "; !before.empty();) {
        const auto end = rest.find(", ");
        out.append(before).append(translated(rest.substr(0, end)));
        before = end == rest.npos ? "" : ", ";
        rest.remove_prefix(end == rest.npos ? rest.size() : end + 2);
    }
    return out;
}

}  // namespace

Text of_service(std::string_view russian) { return {russian, translated(russian)}; }

}  // namespace qz::ui
