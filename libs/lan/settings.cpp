#include "lan/settings.h"

#include <optional>
#include <sstream>

#include "base/text.h"
#include "records/settings.h"
#include "records/trusted_files.h"

namespace qz::lan {
namespace {

using settings::Setting;

// The usual value is no file.
bool store(const Path& state_dir, const Setting& setting, std::string_view text) {
    if (text != setting.usual) return settings::write(state_dir, setting, text).has_value();
    return settings::forget(state_dir, setting) || settings::read(state_dir, setting) == text;
}

bool is_on(const Path& state_dir, const Setting& setting) {
    const auto text = settings::read(state_dir, setting);
    return setting.usual == "on" ? text != "off" : text == "on";
}
bool turn(const Path& state_dir, const Setting& setting, bool on) {
    return store(state_dir, setting, on ? "on" : "off");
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

bool set_lan_only(const Path& state_dir, bool on) { return turn(state_dir, settings::lan_only, on); }
bool set_lan_direct(const Path& state_dir, bool on) { return turn(state_dir, settings::lan_direct, on); }
bool set_lan_discovery(const Path& state_dir, bool on) { return turn(state_dir, settings::lan_discovery, on); }

std::uint16_t configured_lan_port(const Path& state_dir) {
    if (const auto port = port_from_environment()) return *port;
    const auto port = settings::read_number<std::uint16_t>(state_dir, settings::lan_port);
    return port ? port : default_port;
}

std::uint16_t lan_port() { return port_from_environment().value_or(default_port); }

bool set_lan_port(const Path& state_dir, std::uint16_t port) {
    return store(state_dir, settings::lan_port, std::to_string(port));
}

Result<std::vector<lan_allow::Cidr>> load_allow_list(const Path& state_dir) {
    const auto text = setup::read_trusted_text(state_dir / settings::allowed_subnets.file);
    if (!text) return fail(text.error());
    std::vector<std::string> lines;
    std::istringstream in(text->value_or(""));
    for (std::string line; std::getline(in, line);) lines.push_back(line);
    return lan_allow::parse_lines(lines);
}

}  // namespace qz::lan
