// What the service says in words to the people at a PC, and its programs recognise again.
#pragma once
#include <string>
#include <string_view>

namespace qz::sentence {

using Text = std::string_view;

// In a request to be let in, each at the beginning of a line
inline constexpr Text connects = "Подключается ", local_network = "Локальная сеть: ";

// Notices: below the product's name and this line
inline constexpr Text number = "Номер: ";
inline constexpr Text password_set = "Пароль доступа задан";
inline constexpr Text road_direct = "Путь: прямой", road_relayed = "Путь: реле";

// Problems
inline constexpr Text recorded = "Сеанс записывается", not_recorded = "Запись сеанса остановлена";
inline constexpr Text input_off = "Клавиатура и мышь этого ПК выключены специалистом",
                      input_on = "Ввод на этом ПК снова работает";
inline constexpr Text idle = "Сеанс бездействует: через минуту он закроется";

inline constexpr Text not_at_the_screen = "Это решает только тот, кто сейчас за экраном этого ПК";

// Whether a text says that a setting was not taken.
inline bool refuses(Text text) {
    return text.contains("не сохранил") || text.contains("не разобран") || text.contains(not_at_the_screen);
}

}  // namespace qz::sentence

namespace qz {

// The number of the specialist in the text of his request; may be empty.
std::string specialist_number(std::string_view request_text);

}  // namespace qz
