#include "records/window_target.h"

#include <algorithm>

#include "base/product.h"
#include "records/json.h"

namespace qz::records {
namespace {

constexpr std::string_view text_form = "qz-launch-v2:";

}  // namespace

WindowTarget window_target(std::string_view program, const platform::WindowIdentity& owner) {
    return {std::string(program),
            {owner.session, owner.sid, {std::uint32_t(owner.logon), std::uint32_t(owner.logon >> 32)}, owner.boot}};
}

platform::WindowIdentity owner_of(const WindowTarget& target) {
    const auto& [session, sid, logon, boot] = target.identity;
    return {session, sid, logon[0] | std::uint64_t(logon[1]) << 32, boot};
}

bool is_valid(const WindowTarget& target) {
    const auto& [session, sid, logon, boot] = target.identity;
    return !current_window_program(target.role).empty() && session != 0 && session != UINT32_MAX && sid.size() >= 4 &&
           sid.size() <= 184 && sid.starts_with("S-1-") && sid.find_first_not_of("0123456789-S") == sid.npos &&
           (logon[0] || logon[1]) && boot != ByteArray<16>();
}

std::string_view current_window_program(std::string_view name) {
    for (const auto& program : product::programs)
        if (program.role && std::ranges::find(program.names, name) != program.names.end()) return program.name();
    return {};
}

std::optional<std::string> encode_window_target(const WindowTarget& target) {
    if (!is_valid(target)) return std::nullopt;
    return std::string(text_form) + json::from(target).dump();
}

std::optional<WindowTarget> decode_window_target(std::string_view text) {
    if (!text.starts_with(text_form)) return std::nullopt;
    const auto json = json::parse(as_bytes(text.substr(text_form.size())));
    WindowTarget target;
    if (!json || !json::to(*json, target) || !is_valid(target)) return std::nullopt;
    return target;
}

}  // namespace qz::records
