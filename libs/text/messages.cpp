#include <optional>
#include <vector>

#include "base/text.h"
#include "text/phrases.h"
#include "text/text.h"

namespace qz::text {
namespace {

constexpr Phrase messages[] = {
#include "text/phrases/messages.inc"
};

// What stands in the line where the template has its "{}".
std::optional<std::vector<std::string_view>> values_in(std::string_view line, std::string_view pattern) {
    std::vector<std::string_view> values;
    auto place = pattern.find("{}");
    if (!line.starts_with(pattern.substr(0, place))) return std::nullopt;
    line.remove_prefix(place);
    while (place != pattern.npos) {
        pattern.remove_prefix(place + 2);
        place = pattern.find("{}");
        const auto next = pattern.substr(0, place);
        const auto end = place != pattern.npos  ? line.find(next)
                         : line.ends_with(next) ? line.size() - next.size()
                                                : line.npos;
        if (end == line.npos) return std::nullopt;
        values.push_back(line.substr(0, end));
        line.remove_prefix(end + next.size());
    }
    return values;
}

std::optional<std::string> count_in_english(std::string_view line) {
    constexpr std::string_view clear = "Очистить ";
    const bool clears = line.starts_with(clear);
    if (clears) line.remove_prefix(clear.size());
    const auto space = line.find(' ');
    if (space == line.npos || !to_number<std::uint64_t>(line.substr(0, space))) return std::nullopt;
    const auto number = line.substr(0, space), unit = line.substr(space + 1);
    if (unit != "запись" && unit != "записи" && unit != "записей") return std::nullopt;
    return fmt::format("{}{} {}", clears ? "Clear " : "", number, number == "1" ? "entry" : "entries");
}

std::string line_in_english(std::string_view line) {
    if (const auto whole = english_of(line)) return std::string(*whole);
    if (auto count = count_in_english(line)) return std::move(*count);
    for (const auto& [russian, english] : messages) {
        const auto values = values_in(line, russian);
        if (!values) continue;
        std::string filled;
        auto rest = english;
        for (const auto value : *values) {
            const auto place = rest.find('{'), end = rest.find('}');
            filled += rest.substr(0, place);
            filled += rest.substr(place, end + 1 - place) == "{tr}" ? line_in_english(value) : value;
            rest.remove_prefix(end + 1);
        }
        return filled.append(rest);
    }
    return std::string(line);
}

}  // namespace

std::string tr_message(std::string_view russian) {
    if (language() == Language::russian) return std::string(russian);
    std::string english;
    for (;;) {
        const auto end = russian.find('\n');
        auto line = russian.substr(0, end);
        if (end != russian.npos && line.ends_with('\r')) line.remove_suffix(1);
        english += line_in_english(line);
        if (end == russian.npos) return english;
        english += '\n';
        russian.remove_prefix(end + 1);
    }
}

}  // namespace qz::text
