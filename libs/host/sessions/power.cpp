#include "host/sessions/power.h"

#include "host/sessions/notices.h"
#include "platform/processes.h"
#include "platform/sessions.h"

namespace qz::host {

using platform::PowerAction;

namespace {

// The first processes are the system's own.
constexpr std::uint32_t lowest_process = 8;

struct PowerTexts {
    std::string_view log, done, failed;
};

PowerTexts texts_of(PowerAction action) {
    switch (action) {
        case PowerAction::lock:
            return {"Специалист: блокировка ПК", "Команда выполнена", "блокировка не запустилась"};
        case PowerAction::sign_out:
            return {"Специалист: выход из системы", "Команда выполнена", "выход не запустился"};
        case PowerAction::restart:
            return {"Специалист: перезагрузка ПК", "Перезагрузка началась", "перезагрузка не запустилась"};
        case PowerAction::power_off:
            return {"Специалист: выключение ПК", "Команда выполнена", "выключение не запустилось"};
    }
    std::unreachable();
}

// The service itself could end everybody's.
bool person_may_end(const platform::Process& process) {
    const auto session = platform::console_session();
    if (!session || !session->user) return false;
    const auto owner = process.user();
    return session->user == 0 || (owner && *owner == session->user);
}

bool password_set(Host& host, Seat& seat) {
    if (host.access_hash) return true;
    tell_admin(host, everybody, "Нужен пароль доступа");
    tell_guest(seat,
               "Команда не выполнена: на том ПК не задан пароль доступа, и вернуться вы бы не смогли. "
               "Попросите задать его: настройки, вкладка «Доступ»");
    return false;
}

}  // namespace

void run_power(Host& host, Seat& seat, PowerAction action) {
    const auto texts = texts_of(action);
    if (!password_set(host, seat)) {
        if (action == PowerAction::restart)
            log_action(seat, "Специалист: перезагрузка отклонена — пароль доступа не задан");
        return;
    }
    log_action(seat, texts.log);
    host.on_pool([action] { return platform::request_power(action); },
                 [texts](Host& host, const Result<platform::PowerOutcome>& done) {
                     if (done == platform::PowerOutcome::unconfirmed) return tell_client(host, lock_unconfirmed);
                     tell_client(host,
                                 done ? std::string(texts.done)
                                      : fmt::format("Команда не выполнена: {} ({})", texts.failed, done.error().text));
                 });
}

void refuse_safe_mode(Host& host, Seat& seat) {
    if (!password_set(host, seat))
        return log_action(seat, "Специалист: перезагрузка в безопасном режиме отклонена — пароль доступа не задан");
    log_action(seat, "Специалист: перезагрузка в безопасном режиме");
    tell_counted(host, "safe mode",
                 "Перезагрузка в безопасном режиме запрещена: безопасный одноразовый запуск не "
                 "подтверждён. Параметры загрузки не изменены этим запросом, перезагрузка не "
                 "запущена.");
}

std::string kill_process(std::uint32_t pid) {
    if (pid < lowest_process) return "такой процесс не трогаем";
    const auto process = platform::Process::hold(pid);
    if (!process || !person_may_end(*process)) return "процесс уже завершён или недоступен";
    return fmt::format("процесс {} {}", pid, process->kill() ? "завершён" : "не удалось завершить");
}

}  // namespace qz::host
