// A window that is to be opened again after an installation: which program, and whose it was.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "platform/window_identity.h"

namespace qz::records {

struct WindowTarget {
    struct Identity {
        std::uint32_t session = 0;
        platform::Sid sid;
        std::array<std::uint32_t, 2> logon{};  // its lower and upper half
        ByteArray<16> boot{};

        bool operator==(const Identity&) const = default;
    };

    std::string role;  // the program's file name
    Identity identity;

    bool operator==(const WindowTarget&) const = default;
};

WindowTarget window_target(std::string_view program, const platform::WindowIdentity& owner);
platform::WindowIdentity owner_of(const WindowTarget& target);

// Whether it names one of our window programs, and a logon that there can be.
bool is_valid(const WindowTarget& target);
// Today's name of a window program that may be installed under an older one; empty for any other program.
std::string_view current_window_program(std::string_view name);

// How it is handed to an installer: "qz-launch-v2:" and its JSON. Nothing for one that is not valid.
std::optional<std::string> encode_window_target(const WindowTarget& target);
std::optional<WindowTarget> decode_window_target(std::string_view text);

}  // namespace qz::records
