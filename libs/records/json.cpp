#include "records/json.h"

#include <set>

#include "records/trusted_files.h"

namespace qz::records::json {

std::optional<Json> parse(ByteView text) {
    std::vector<std::set<std::string>> open;  // the keys of the objects that are being read
    bool twice = false;
    auto json = Json::parse(
        text.begin(), text.end(),
        [&](int, Json::parse_event_t event, const Json& value) {
            if (event == Json::parse_event_t::object_start) open.emplace_back();
            if (event == Json::parse_event_t::object_end) open.pop_back();
            if (event == Json::parse_event_t::key) twice |= !open.back().insert(value.get<std::string>()).second;
            return true;
        },
        false);
    if (json.is_discarded() || twice) return std::nullopt;
    return json;
}

std::unexpected<Error> malformed(const RecordFile& file) {
    return fail(fmt::format("{} без проверенного формата {}", file.label, file.format));
}

Result<std::optional<Json>> read(const platform::Path& folder, const RecordFile& file) {
    const auto content = setup::read_service_file_or_quarantine(folder / file.name, file.limit + 1);
    if (!content) return fail(content.error());
    if (!*content) return std::nullopt;
    if ((*content)->size() > file.limit) return fail(fmt::format("{} превысил лимит", file.label));
    auto json = parse(**content);
    if (!json) return malformed(file);
    return json;
}

Result<> write(const platform::Path& folder, const RecordFile& file, const Json& record) {
    std::string text;
    try {
        text = record.dump();
    } catch (const Json::exception&) {  // a text in it is not UTF-8
        return malformed(file);
    }
    if (text.size() > file.limit) return fail(fmt::format("{} превысил лимит", file.label));
    const auto held = setup::acl::lock_chain(folder);
    const auto written =
        held ? secure_state::publish(*held, file.name, as_bytes(text), file.kind) : std::unexpected(held.error());
    if (written) return {};
    return fail(fmt::format("{} не записан {}: {}", file.label, (folder / file.name).native(), written.error().text),
                written.error().code);
}

}  // namespace qz::records::json
