#include "updates/installer.h"

#include "diag/log.h"

namespace qz::updates {

namespace {

constexpr auto installer_limit = 20min;
constexpr auto killed_limit = 3s, last_limit = 15s;  // for a killed process to go

Task<bool> ends(const platform::Process& process, Clock::duration limit, Clock::duration period) {
    for (const auto end = Clock::now() + limit; !process.ended(); co_await pause_for(period))
        if (Clock::now() >= end) co_return false;
    co_return true;
}

std::string outcome(Installer& installer) {
    const int code = installer.process.exit_code().value_or(0);
    auto text = fmt::format("Установщик завершился до остановки службы ({}). Обновление не применено", code);
    if (const auto reason = code ? installer.reason() : ""; !reason.empty())
        text += fmt::format("\nПричина установщика: {}", reason);
    return text;
}

}  // namespace

Task<> watch_installer(lifecycle::InstallationGate& gate, Installer installer, std::function<void(std::string)> tell) {
    const auto tell_failure = [&](std::string text) {
        diag("{}", text);
        tell(std::move(text));
    };
    const auto& process = installer.process;
    bool ended = co_await ends(process, installer_limit, 250ms);
    if (ended) {
        tell_failure(outcome(installer));
    } else if (const auto killed = process.kill(); !killed) {
        tell_failure(fmt::format("принудительное завершение установщика: {}", killed.error().text));
    } else {
        ended = co_await ends(process, killed_limit, 100ms);
        tell_failure(ended ? "установщик не завершился за отведённое время; процесс завершён службой"
                           : "установщик не завершился за отведённое время; принудительное завершение отправлено, но "
                             "выход не подтверждён — повторите обновление");
    }
    if (!ended) {
        if (const auto killed = process.kill(); !killed)
            diag("добивание неподтверждённого установщика: {}", killed.error().text);
        ended = co_await ends(process, last_limit, 100ms);
    }
    if (!ended)
        co_return diag(
            "выход установщика не подтверждён даже после принудительного завершения: процесс не наблюдаем — проверьте "
            "диспетчер задач; поколение барьера остаётся закрытым до доказательства смерти");
    gate.finish_auto(installer.attempt);
    if (gate.sealed())
        diag(
            "установщик завершён, барьер запечатан: служба будет перезапущена обновлением; не закрывайте компьютер до "
            "перезапуска");
}

}  // namespace qz::updates
