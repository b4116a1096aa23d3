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
    return false;
}

std::uint32_t sound_choice(std::uint32_t rights) {
    constexpr std::uint32_t usual = view | control | files | clipboard, all = 0x3fff;
    return rights & usual ? rights & all : usual;
}

std::string_view refusal(Action action) {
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
