// What the specialist may do on the supported PC in a session.
#pragma once
#include <cstdint>
#include <string_view>

namespace qz::proto::policy {

// The bits of a session's rights mask.
enum Right : std::uint32_t {
    view = 0x1,
    control = 0x2,  // input, screen blank, input lock, power actions
    files = 0x4,
    clipboard = 0x8,
    no_files_in = 0x10,  // to this PC; only with `files`
    no_files_out = 0x20,
    no_clipboard_files = 0x40,
    tunnels = 0x80,           // to this PC
    network_tunnels = 0x100,  // to private networks it can reach
    processes = 0x200,
    terminal = 0x400,
    printing = 0x800,
    virtual_display = 0x1000,
    no_sound = 0x2000,
};

// "In" and "out" as the supported PC sees it, also when the specialist's end asks.
enum class Action : std::uint8_t {
    view,
    control,
    files_in,
    files_out,
    clipboard,
    clipboard_files_in,
    clipboard_files_out,
    processes,
    terminal,
    printing,
    virtual_display,
    sound,
};

// What the owner of a PC chooses between, as its programs give and show it.
namespace choice {

enum AccessMode : std::uint8_t { always_ask, ask_at_window, password_only };  // at_window: while one is open
enum FileDirection : std::uint8_t { both_ways, only_in, only_out, no_files };
enum ClipboardPolicy : std::uint8_t { no_clipboard, only_text, text_and_files };
enum TunnelPolicy : std::uint8_t { no_tunnels, to_this_pc, to_its_network };

// What a rights mask says of each choice, and the rights that a choice gives. An unknown value gives none.
FileDirection files_in(std::uint32_t rights);
ClipboardPolicy clipboard_in(std::uint32_t rights);
TunnelPolicy tunnels_in(std::uint32_t rights);
std::uint32_t rights_of(FileDirection direction);
std::uint32_t rights_of(ClipboardPolicy policy);
std::uint32_t rights_of(TunnelPolicy policy);

}  // namespace choice

bool allows(std::uint32_t rights, Action action);

// What is left of a session's rights under another mask: what both give, without what either takes away.
std::uint32_t within(std::uint32_t rights, std::uint32_t ceiling);

// A choice of rights without the bits that mean nothing. One that grants nothing becomes the usual four.
std::uint32_t sound_choice(std::uint32_t rights);

// What both sides are told when the answer is no.
std::string_view refusal(Action action);

}  // namespace qz::proto::policy
