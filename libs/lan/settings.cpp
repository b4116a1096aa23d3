#include "lan/settings.h"

#include <filesystem>
#include <optional>
#include <sstream>

#include "base/text.h"
#include "diag/log.h"
#include "records/state_files.h"
#include "state/policies.h"

namespace qz::lan {
namespace {

constexpr auto only = "lan-only", direct = "lan-direct", discovery = "lan-discovery", port_file = "lan-port";

bool enabled(const Path& state_dir, const char* name, bool by_default, bool when_refused) {
    const auto text = secure_policy::text(state_dir, name);
    if (!text) {
        diag("Политика {} отклонена: {}", name, text.error().text);
        return when_refused;
    }
    return *text && trim(**text) == (by_default ? "off" : "on") ? !by_default : by_default;
}

// The default is no file.
bool store(const Path& state_dir, const char* name, std::optional<std::string_view> text) {
    if (text) return secure_state::write(state_dir / name, *text).has_value();
    std::error_code error;
    std::filesystem::remove(state_dir / name, error);
    return !error;
}

std::optional<std::uint16_t> port_from_environment() {
    const auto text = platform::variable("QZ_LAN_PORT");
    if (!text || trim(*text) != *text) return std::nullopt;
    const auto port = to_number<std::uint16_t>(*text);
    return port && *port ? port : std::nullopt;
}

}  // namespace

bool lan_only_enabled(const Path& state_dir) { return enabled(state_dir, only, false, true); }
bool lan_direct_enabled(const Path& state_dir) { return enabled(state_dir, direct, true, false); }
bool lan_discovery_enabled(const Path& state_dir) { return enabled(state_dir, discovery, true, false); }

bool set_lan_only(const Path& state_dir, bool on) {
    return store(state_dir, only, on ? std::optional("on") : std::nullopt) || (!on && !lan_only_enabled(state_dir));
}
bool set_lan_direct(const Path& state_dir, bool on) {
    return store(state_dir, direct, on ? std::nullopt : std::optional("off")) || (on && lan_direct_enabled(state_dir));
}
bool set_lan_discovery(const Path& state_dir, bool on) {
    return store(state_dir, discovery, on ? std::nullopt : std::optional("off")) ||
           (on && lan_discovery_enabled(state_dir));
}

std::uint16_t configured_lan_port(const Path& state_dir) {
    if (const auto port = port_from_environment()) return *port;
    const auto text = secure_policy::text(state_dir, port_file);
    if (!text) diag("Политика {} отклонена: {}", port_file, text.error().text);
    const auto port = text && *text ? to_number<std::uint16_t>(**text) : std::nullopt;
    return port && *port ? *port : default_port;
}

std::uint16_t lan_port() { return port_from_environment().value_or(default_port); }

bool set_lan_port(const Path& state_dir, std::uint16_t port) {
    if (port != default_port) return store(state_dir, port_file, std::to_string(port));
    return store(state_dir, port_file, std::nullopt) || configured_lan_port(state_dir) == default_port;
}

Result<std::vector<lan_allow::Cidr>> load_allow_list(const Path& state_dir) {
    const auto text = secure_policy::text(state_dir, "lan_allow");
    if (!text) return fail(text.error());
    std::vector<std::string> lines;
    std::istringstream in(text->value_or(""));
    for (std::string line; std::getline(in, line);) lines.push_back(line);
    return lan_allow::parse_lines(lines);
}

}  // namespace qz::lan
