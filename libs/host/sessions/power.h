// What a peer's commands do to this PC as a whole.
#pragma once
#include "host/host.h"
#include "platform/power.h"

namespace qz::host {

inline constexpr std::string_view lock_unconfirmed =
    "Рабочий стол не подтвердил блокировку. Проверьте, закрыт ли экран этого ПК";

// Never done without an access password: after a restart nobody could come back.
void run_power(Host& host, Seat& seat, platform::PowerAction action);
void refuse_safe_mode(Host& host, Seat& seat);
std::string kill_process(std::uint32_t pid);  // the answer, for both ends

}  // namespace qz::host
