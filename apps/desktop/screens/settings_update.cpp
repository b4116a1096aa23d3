// New versions of this program: what the service knows of them, and what the person wants.
#include <algorithm>
#include <array>

#include "base/text.h"
#include "channel/events.h"
#include "channel/sentences.h"
#include "desktop/screens/layers.h"
#include "desktop/screens/settings.h"
#include "state/device_key.h"

namespace qz::desktop {
namespace {

using namespace ui;
using Notice = event::UpdateNotice;

// Also where this PC lacks what it knows its server by.
bool is_about_the_server(std::string_view problem) {
    const auto lower = lower_case(problem);
    return std::ranges::any_of(
        std::array{sentence::update_server, sentence::update_servers, no_certificate, no_signing_key},
        [&](auto each) { return lower.contains(each); });
}

Text words_for(std::string_view problem) {
    if (problem.contains("ArtifactProvenance"))
        return "Не удалось подтвердить подлинность служебных файлов. Подробности для поддержки — ниже";
    if (trim(problem).empty()) return "Не удалось проверить обновления. Подробности записаны в журнал";
    return of_service(problem);
}

void failed_update(Ui& ui, const UpdateOffer& update) {
    std::string_view problem = "Причина неизвестна";
    if (update.note) problem = *update.note;
    const bool unreachable = is_about_the_server(problem);
    failure_panel(
        ui, {.title = unreachable ? "Сервер обновлений недоступен" : "Обновление не завершено",
             .text = unreachable ? "Проверка выполнится автоматически при восстановлении связи." : words_for(problem),
             .advice = "Откройте подробности и передайте их поддержке, если ошибка повторяется. "
                       "Переустановка её не гарантирует.",
             .details = problem});
}

void automatic_updates(Ui& ui, const WindowState& state, View& view) {
    const bool on = state.auto_update.value_or(false);
    if (auto_update_row(ui, on, state.linked && state.auto_update)) view.done.send({command::SetAutoUpdate{!on}});
    if (!state.linked)
        label(ui, "Настройка недоступна: нет связи с приложением", note());
    else if (!state.auto_update)
        label(ui, "Загружаем настройку…", note());
    if (state.auto_update_problem)
        label(ui, of_service(*state.auto_update_problem), {.font = {13}, .colour = palette().text_secondary});
}

void how_it_stands(Ui& ui, const std::optional<UpdateOffer>& update) {
    if (!update) return label(ui, "Проверка ещё не выполнялась");
    switch (update->state) {
        case Notice::no_offer:
            label(ui, "Нет предложения обновления");
            return label(ui,
                         "Это не подтверждение последней версии. Нажмите «Проверить обновления», чтобы запросить "
                         "актуальные сведения.",
                         note());
        case Notice::offer:
            return label(ui,
                         filled("Доступна версия {} ({} МБ)", update->version.value_or(""),
                                std::max<std::uint64_t>(update->size >> 20, 1)),
                         {.font = {14, Weight::medium}, .colour = palette().text_strong});
        case Notice::downloading: {
            const int percent = std::min<int>(update->progress, 100);
            label(ui, filled("Загружаем… {}%", percent));
            return progress_bar(ui, percent / 100.0);
        }
        case Notice::checking:
            return label(ui, "Проверяем файл…");
        case Notice::installing:
            return label(ui, "Устанавливаем — окно перезапустится");
        case Notice::failed:
            return failed_update(ui, *update);
    }
    label(ui, "Состояние обновления неизвестно");
    label(ui, "Получен неподдерживаемый статус. Откройте диагностику в «О программе» и передайте сведения поддержке.",
          note());
}

}  // namespace

void update_card(Ui& ui, const WindowState& state, View& view) {
    card(ui, Icon::refresh, "Обновление", "Новые версии загружаются автоматически, подпись проверяется (Ed25519)", [&] {
        automatic_updates(ui, state, view);
        ui.space(8);
        // The window looks for updates by itself too, and says already that there is no server.
        bool& asked = ui.keep<bool>("asked");
        const bool is_news = asked || state.server_online || !state.update || state.update->version ||
                             state.update->state != Notice::failed;
        const auto update = is_news ? state.update : std::nullopt;
        how_it_stands(ui, update);
        ui.space(4);
        const bool busy = update && update->state >= Notice::downloading && update->state <= Notice::installing;
        const bool may_install = !view.installation.running && state.sessions.empty();
        if (button(ui, {.text = "Проверить обновления",
                        .enabled = state.linked && !busy,
                        .width = ui.width(),
                        .name = "check-update"})) {
            asked = true;
            view.done.send({.command = command::UpdateCheck{}, .sent = "Проверяем обновления…"});
        }
        if (button(ui, {.text = "Переустановить Q-Zandrel…",
                        .enabled = !busy && may_install,
                        .width = ui.width(),
                        .name = "reinstall"}))
            view.installation.asks = view.installation.again = true;
        const bool again = update && update->may_retry;
        if (!update || !update->version || !(again || update->state == Notice::offer)) return;
        if (button(ui, {.text = filled(again ? "Повторить обновление {}" : "Обновить до {}", *update->version),
                        .kind = ButtonKind::primary,
                        .enabled = state.linked && may_install,
                        .width = ui.width(),
                        .name = "update"}))
            view.update = wanted_update(*update->version);
    });
}

}  // namespace qz::desktop
