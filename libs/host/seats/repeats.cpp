#include "host/seats/repeats.h"

#include <fmt/format.h>

namespace qz::host {

constexpr auto counted_for = 1min;

std::optional<std::string> Repeats::say(std::string_view kind, std::string_view text, unsigned first) {
    const auto known = kinds_.find(kind);
    if (known == kinds_.end()) {
        kinds_.emplace(kind, Kind{.said = Clock::now()});
        return std::string(text);
    }
    if (known->second.told < first) {
        ++known->second.told;
        return std::string(text);
    }
    ++known->second.more;
    known->second.last = text;
    return std::nullopt;
}

std::vector<std::string> Repeats::due(bool all) {
    std::vector<std::string> lines;
    for (auto next = kinds_.begin(); next != kinds_.end();) {
        const auto entry = next++;
        auto& kind = entry->second;
        if (!all && elapsed(kind.said) < counted_for) continue;
        if (!kind.more) {
            kinds_.erase(entry);
            continue;
        }
        lines.push_back(kind.more == 1 ? std::move(kind.last)
                                       : fmt::format("{} (за минуту раз: {})", kind.last, kind.more));
        kind = {.said = Clock::now(), .told = kind.told};
    }
    return lines;
}

}  // namespace qz::host
