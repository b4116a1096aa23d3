// What the service says in words to the people at a PC, and its programs recognise again.
#pragma once
#include <algorithm>
#include <array>
#include <string>
#include <string_view>

namespace qz::sentence {

using Text = std::string_view;

// In a request to be let in, each at the beginning of a line
inline constexpr Text connects = "Подключается ", local_network = "Локальная сеть: ", invited = "по приглашению";

// Notices: below the product's name and this line
inline constexpr Text number = "Номер: ";
inline constexpr Text password_kept = "Пароль доступа задан. Новые сеансы идут по нему.",
                      code_kept = "Код доступа задан. Новые сеансы спрашивают его после пароля.";
// Why this PC has another number than before
inline constexpr Text made_from_image = "Этот ПК сделан из образа другого, поэтому его номер теперь новый",
                      others_had_access =
                          "Файлы Q-Zandrel на этом ПК могли изменить посторонние, поэтому его номер теперь новый, "
                          "а пароль доступа и настройки сброшены";
inline constexpr Text control_open = "Канал управления открыт", session_closed = "Сеанс закрыт";
inline constexpr Text road_direct = "Путь: прямой", road_relayed = "Путь: реле";

// A device that is not listed was refused; its fingerprint follows, and a blank.
inline constexpr Text device_refused = "Устройство не из списка разрешённых отклонено, отпечаток ";

// Lines about a session
inline constexpr Text in_session = "Сеанс идёт уже ";  // and how many seconds
inline constexpr Text recorded = "Сеанс записывается", not_recorded = "Запись сеанса остановлена";
inline constexpr Text input_off = "Клавиатура и мышь этого ПК выключены специалистом",
                      input_on = "Ввод на этом ПК снова работает";
inline constexpr Text unseen = "Специалист не видит экран",  // and why
    seen = "Специалист снова видит экран";
inline constexpr Text file_came = "Получен файл от ", file_lies = "Файл: ";  // and where
inline constexpr Text idle = "Сеанс бездействует: через минуту он закроется";

// Why there is no news of updates: at the beginning, or behind what was tried
inline constexpr Text update_server = "сервер обновлений", update_servers = "серверы обновлений";
// Lines of the service's log that say how it stands
inline constexpr Text log_started = "служба запущена", log_online = "на связи", log_offline = "связь потеряна, ";
// ... and what it counts every few seconds
inline constexpr Text log_video = "видео: ", log_relay = "реле-приём: ";

// Why a setting was not taken
inline constexpr Text not_at_the_screen = "Это решает только тот, кто сейчас за экраном этого ПК";
inline constexpr Text own_hand_only =
    "Это может сделать только человек за этим ПК. Нажмите ещё раз, пока специалист не трогает мышь и клавиатуру";
inline constexpr Text setting_not_kept = "Настройка не сохранилась", devices_not_kept = "Список не сохранился",
                      subnets_not_kept = "Список подсетей не сохранился", bad_subnet = "Подсеть не разобрана: {}",
                      discovery_not_kept = "Настройка обнаружения в локальной сети не сохранилась",
                      direct_not_kept = "Настройка прямых подключений не сохранилась",
                      port_not_kept = "Порт прямых подключений не сохранился",
                      bad_port = "Порт прямых подключений должен быть от 1 до 65535",
                      port_taken = "UDP-порт {} занят; прямые подключения остались на порту {}",
                      sound_not_kept = "Устройство захвата звука не сохранилось",
                      password_not_kept = "Пароль не сохранился", password_not_gone = "Пароль не стёрся",
                      code_not_kept = "Код не сохранился";
inline constexpr Text password_short = "Пароль короче", password_long = "Пароль длиннее", code_short = "Код короче",
                      code_long = "Код длиннее";  // than so many characters
inline constexpr std::array refusals{not_at_the_screen, own_hand_only,     setting_not_kept,   devices_not_kept,
                                     subnets_not_kept,  bad_subnet,        discovery_not_kept, direct_not_kept,
                                     port_not_kept,     bad_port,          port_taken,         sound_not_kept,
                                     password_not_kept, password_not_gone, code_not_kept,      password_short,
                                     password_long,     code_short,        code_long};

inline bool refuses(Text text) {
    return std::ranges::any_of(refusals, [&](Text each) { return text.starts_with(each.substr(0, each.find("{}"))); });
}

}  // namespace qz::sentence

namespace qz {

// The number of the specialist in the text of his request; may be empty.
std::string specialist_number(std::string_view request_text);

}  // namespace qz
