#include "platform/autostart.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <optional>
#include <ranges>

#include "base/text.h"
#include "platform/files.h"

namespace qz::platform {
namespace {

Path own_entry(std::string_view file) { return config_folder() / "autostart" / fmt::format("{}.desktop", file); }
Path pc_entry(std::string_view file) { return system_root() / "etc/xdg/autostart" / fmt::format("{}.desktop", file); }

// How an entry is switched off: by the standard, and by what desktops have for their people.
constexpr std::array<std::string_view, 3> off{"Hidden=true", "X-GNOME-Autostart-enabled=false",
                                              "X-MATE-Autostart-enabled=false"};

// Nothing without an entry.
std::optional<bool> starts(const Path& entry) {
    const auto bytes = read_plain_file(entry, 65536);
    if (!bytes) return std::nullopt;
    return std::ranges::none_of(std::views::split(as_text(*bytes), '\n'), [](auto line) {
        return std::ranges::count(off, trim({line.begin(), line.end()})) > 0;
    });
}
bool pc_starts(std::string_view file) { return starts(pc_entry(file)).value_or(false); }

Result<> write_entry(const Path& entry, std::string_view content) {
    return replace_plain_file(entry, fmt::format("[Desktop Entry]\nType=Application\n{}", content));
}

std::string text_of(const Autostart& entry) {
    return fmt::format("Name={}\nExec={} {}\nNoDisplay=true\n", entry.title, desktop_quoted(entry.program),
                       entry.argument);
}

}  // namespace

std::string desktop_quoted(const Path& program) {
    std::string text;
    for (const char c : program.native()) {
        if (c == '\\') text += R"(\\\)";
        if (c == '"' || c == '`' || c == '$') text += R"(\\)";
        if (c == '%') text += '%';
        text += c;
    }
    return '"' + text + '"';
}

bool starts_at_sign_in(std::string_view file) { return starts(own_entry(file)).value_or(pc_starts(file)); }

bool has_own_autostart(std::string_view file) { return starts(own_entry(file)).has_value(); }

Result<> start_at_sign_in(std::string_view file, const Autostart& entry) {
    return write_entry(own_entry(file), text_of(entry));
}
Result<> start_at_every_sign_in(std::string_view file, const Autostart& entry) {
    return write_entry(pc_entry(file), text_of(entry));
}

Result<> dont_start_at_sign_in(std::string_view file) {
    if (pc_starts(file)) return write_entry(own_entry(file), "Hidden=true\n");
    std::error_code error;
    std::filesystem::remove(own_entry(file), error);
    if (error) return fail(error.message());
    return {};
}

}  // namespace qz::platform
