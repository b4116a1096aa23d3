// What the service says in words to the people at a PC, and its programs recognise again.
#pragma once
#include <string>
#include <string_view>

namespace qz::sentence {

using Text = std::string_view;

// In a request to be let in, each at the beginning of a line
inline constexpr Text connects = "Подключается ", local_network = "Локальная сеть: ", invited = "по приглашению";

// Notices: below the product's name and this line
inline constexpr Text number = "Номер: ";
inline constexpr Text password_kept = "Пароль доступа задан. Новые сеансы идут по нему.";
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
// What the service counts, in the same log, every few seconds
inline constexpr Text log_video = "видео: ", log_relay = "реле-приём: ";

// Why a command was not obeyed
inline constexpr Text not_at_the_screen = "Это решает только тот, кто сейчас за экраном этого ПК";
inline constexpr Text own_hand_only =
    "Это может сделать только человек за этим ПК. Нажмите ещё раз, пока специалист не трогает мышь и клавиатуру";

}  // namespace qz::sentence

namespace qz {

// The number of the specialist in the text of his request; may be empty.
std::string specialist_number(std::string_view request_text);

}  // namespace qz
