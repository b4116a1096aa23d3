// The settings of a PC in a file (JSON), so that another one can take them over. Passwords and keys never travel in it.
#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/places.h"

namespace qz::desktop {

// The names of fields and values are those in the file, their order too. Nothing: this one stays as it is.
struct FileSettings {
    // Their values are those of proto::policy::choice.
    enum class Access : std::uint8_t { ask_always, ask_when_window_open, password_only };
    enum class Files : std::uint8_t { both, to_pc, from_pc, none };
    enum class Clipboard : std::uint8_t { off, text, text_and_files };
    enum class Tunnels : std::uint8_t { off, this_pc, this_pc_and_network };
    struct Rights {
        bool view, input;
        bool operator==(const Rights&) const = default;
    };

    std::optional<Access> access_mode;
    std::optional<Rights> password_rights;
    std::optional<Files> file_direction;
    std::optional<Clipboard> clipboard;
    std::optional<bool> files_receive;
    std::optional<std::uint16_t> file_limit_mb;  // 0: none are received; 2048: the usual limit
    std::optional<std::uint8_t> idle_minutes;
    std::optional<bool> lan_only;
    std::optional<bool> lan_discovery;
    std::optional<bool> lan_direct;
    std::optional<std::uint16_t> lan_port;
    std::optional<Tunnels> tunnel;
    std::optional<std::vector<std::string>> allowed;
    std::optional<std::vector<std::string>> lan_allow;
    std::optional<bool> lock_on_end;
    std::optional<bool> autorun;

    bool operator==(const FileSettings&) const = default;
};

// The nine digits of a PC's number, or the sixteen hexadecimal ones of its mark in a local network.
std::optional<std::string> device_key(std::string_view text);

std::string write_settings(const FileSettings& settings);

// Everything that is wrong with a file, each in a text for the person.
using Problems = std::vector<std::string>;
std::expected<FileSettings, Problems> read_settings(const platform::Path& file);

inline constexpr auto no_right_left =
    "специалисту с паролем должно остаться хотя бы одно право (просмотр, управление, файлы или буфер)";

std::vector<std::string> describe(const FileSettings& settings);  // a line for each

}  // namespace qz::desktop
