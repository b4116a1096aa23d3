/*
 * Decides what a set of rights permits and converts it to and from the choices offered for files,
 * clipboard and tunnels. Some bits grant an ability while the `no_` bits take one away, so the two
 * kinds are tested and combined differently. All functions work on plain bit masks and keep no
 * state.
 */
#include "proto/policy.h"

#include <cstddef>

namespace qz::proto::policy {

bool allows(std::uint32_t rights, Action action) {
    const auto has = [rights](Right right) { return (rights & right) != 0; };
    switch (action) {
        case Action::view:
            return has(view);
        case Action::control:
            return has(control);
        case Action::files_in:
            return has(files) && !has(no_files_in);
        case Action::files_out:
            return has(files) && !has(no_files_out);
        case Action::clipboard:
            return has(clipboard);
        case Action::clipboard_files_in:
            // Files on the clipboard need the file right in the same direction too: clipboard |
            // files | no_files_in lets them out but not in.
            return has(clipboard) && !has(no_clipboard_files) && allows(rights, Action::files_in);
        case Action::clipboard_files_out:
            return has(clipboard) && !has(no_clipboard_files) && allows(rights, Action::files_out);
        case Action::processes:
            return has(processes);
        case Action::terminal:
            return has(terminal);
        case Action::printing:
            return has(printing);
        case Action::virtual_display:
            return has(virtual_display);
        case Action::sound:
            return !has(no_sound);
    }
    // Reached only for a value outside the enumeration, which is refused.
    return false;
}

namespace choice {

FileDirection files_in(std::uint32_t rights) {
    const bool in = allows(rights, Action::files_in), out = allows(rights, Action::files_out);
    return in && out ? both_ways : in ? only_in : out ? only_out : no_files;
}
// Looks at the clipboard bits alone. Whether files really pass depends on the file rights as well,
// which `allows` checks.
ClipboardPolicy clipboard_in(std::uint32_t rights) {
    if (!(rights & clipboard)) return no_clipboard;
    return rights & no_clipboard_files ? only_text : text_and_files;
}
TunnelPolicy tunnels_in(std::uint32_t rights) {
    if (!(rights & tunnels)) return no_tunnels;
    return rights & network_tunnels ? to_its_network : to_this_pc;
}

std::uint32_t rights_of(FileDirection direction) {
    // Indexed by the direction, so it relies on the order both_ways, only_in, only_out, with
    // no_files after them. Allowing one way means forbidding the other.
    constexpr std::uint32_t rights[]{files, files | no_files_out, files | no_files_in};
    return direction < no_files ? rights[direction] : 0;
}
std::uint32_t rights_of(ClipboardPolicy policy) {
    return policy == only_text        ? clipboard | no_clipboard_files
           : policy == text_and_files ? std::uint32_t(clipboard)
                                      : 0;
}
std::uint32_t rights_of(TunnelPolicy policy) {
    return policy == to_this_pc ? std::uint32_t(tunnels) : policy == to_its_network ? tunnels | network_tunnels : 0;
}

}  // namespace choice

std::uint32_t within(std::uint32_t rights, std::uint32_t ceiling) {
    constexpr std::uint32_t takes_away = no_files_in | no_files_out | no_clipboard_files | no_sound;
    // A granting bit survives only if both sides have it; a bit that takes away holds if either
    // side has it. Rights of files under a ceiling of files | no_files_in give files |
    // no_files_in.
    return (rights & ceiling & ~takes_away) | ((rights | ceiling) & takes_away);
}

std::uint32_t sound_choice(std::uint32_t rights) {
    constexpr std::uint32_t usual = view | control | files | clipboard, all = 0x3fff;
    // Rights without any of the usual four are replaced as a whole, so 0 becomes all four.
    // Otherwise the choice stands, less any bits above the lowest fourteen.
    return rights & usual ? rights & all : usual;
}

std::string_view refusal(Action action) {
    // One text for each Action, in the order of the enumeration; a new action needs its text at
    // the same place.
    static constexpr std::string_view texts[] = {
        "Просмотр экрана этого ПК запрещён его владельцем",
        "Управление этим ПК запрещено его владельцем",
        "Передача файлов к этому ПК запрещена его владельцем",
        "Передача файлов с этого ПК запрещена его владельцем",
        "Буфер обмена на этом ПК запрещён его владельцем",
        "Передача файлов через буфер обмена на этом ПК запрещена его владельцем",
        "Передача файлов через буфер обмена на этом ПК запрещена его владельцем",
        "Управление процессами на этом ПК запрещено его владельцем",
        "Удалённый терминал на этом ПК запрещён его владельцем",
        "Удалённая печать на этом ПК запрещена его владельцем",
        "Виртуальный дисплей на этом ПК запрещён его владельцем",
        "Передача звука этого ПК запрещена его владельцем",
    };
    return texts[std::size_t(action)];
}

}  // namespace qz::proto::policy
