// Records of the service that are kept as JSON in the state folder.
#pragma once
#include <fmt/format.h>

#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "state/trusted_files.h"

namespace qz::secure_state {

// Reads the record with its from_json; nothing when there is none. `label` and `format` name it in failures.
template <class Record>
Result<std::optional<Record>> read_state_file(const platform::Path& folder, const std::string& name,
                                              std::string_view label, std::string_view format) {
    constexpr std::size_t limit = 16384;
    const auto content = setup::read_service_file_or_quarantine(folder / name, limit + 1);
    if (!content) return fail(content.error());
    if (!*content) return std::nullopt;
    if ((*content)->size() > limit) return fail(fmt::format("{} превысил лимит", label));
    try {
        return nlohmann::json::parse(**content).template get<Record>();
    } catch (const nlohmann::json::exception&) {
        return fail(fmt::format("{} без проверенного формата {}", label, format));
    }
}

}  // namespace qz::secure_state
