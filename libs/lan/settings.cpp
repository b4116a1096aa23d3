#include "lan/settings.h"

#include <optional>
#include <sstream>

#include "base/text.h"
#include "records/settings.h"
#include "records/trusted_files.h"

namespace qz::lan {
namespace {

using settings::Setting;

bool is_on(const Path& state_dir, const Setting& setting) {
    const auto text = settings::read(state_dir, setting);
    return setting.usual == "on" ? text != "off" : text == "on";
}

std::optional<std::uint16_t> port_from_environment() {
    const auto text = platform::variable("QZ_LAN_PORT");
    if (!text || trim(*text) != *text) return std::nullopt;
    const auto port = to_number<std::uint16_t>(*text);
    return port && *port ? port : std::nullopt;
}

}  // namespace

bool lan_only_enabled(const Path& state_dir) { return is_on(state_dir, settings::lan_only); }
bool lan_direct_enabled(const Path& state_dir) { return is_on(state_dir, settings::lan_direct); }
bool lan_discovery_enabled(const Path& state_dir) { return is_on(state_dir, settings::lan_discovery); }

std::uint16_t configured_lan_port(const Path& state_dir) {
    if (const auto port = port_from_environment()) return *port;
    const auto port = settings::read_number<std::uint16_t>(state_dir, settings::lan_port);
    return port ? port : default_port;
}

std::uint16_t lan_port() { return port_from_environment().value_or(default_port); }

Result<std::vector<lan_allow::Cidr>> load_allow_list(const Path& state_dir) {
    const auto text = setup::read_trusted_text(state_dir / settings::allowed_subnets.file);
    if (!text) return fail(text.error());
    std::vector<std::string> lines;
    std::istringstream in(text->value_or(""));
    for (std::string line; std::getline(in, line);) lines.push_back(line);
    return lan_allow::parse_lines(lines);
}

}  // namespace qz::lan
