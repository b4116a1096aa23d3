/*
 * Finds out whether this PC's service is missing, older or newer than the window, and draws the
 * offers to install, update or repair it. look_at_service fills an Installation, whose fields then
 * choose the words of the card and of the dialog. Neither of them runs the installer: they set
 * view.done.install and leave the rest to the code that reads it. `running` and `failure` are only
 * read here, and they decide what may be pressed.
 */
#include "desktop/screens/installation.h"

#include "base/product.h"
#include "base/version.h"
#include "desktop/screens/view.h"
#include "lifecycle/install_report.h"
#include "lifecycle/registration.h"
#include "ui/kit.h"

namespace qz::desktop {
namespace {

using namespace ui;

// The text of a failure may itself say that the service works. Such a run counts as installed with
// steps left over, so the dialog advises against repeating it and makes the button for that
// secondary.
bool is_complete(std::string_view failure) { return failure.contains(lifecycle::service_works); }

// The result only views `details`, so the string passed in must outlive it. install_prompt passes
// service.failure, which stays in the view.
Failure install_failure(std::string_view details) {
    if (is_complete(details))
        return {.title = "Компоненты установлены, дополнительные шаги не завершены",
                .text =
                    "Служба установлена и работает. Повторная установка не требуется: откройте подробности и "
                    "передайте их поддержке.",
                .details = details};
    return {.title = "Установка не завершена",
            .text =
                "При отмене запроса пароля запустите установку снова. При другой ошибке откройте подробности и "
                "передайте их поддержке.",
            .details = details};
}

// `again` goes before `older`: a wanted reinstallation is called that even if the service is also
// out of date.
Text title_of(const Installation& service) {
    if (service.again) return "Переустановить Q-Zandrel?";
    return service.older.empty() ? "Установить Q-Zandrel?" : "Обновить Q-Zandrel";
}

Text body_of(const Installation& service) {
    if (service.again)
        return "Служба Q-Service и компоненты приложения будут переустановлены с правами администратора. Номер этого "
               "ПК, ключ устройства и настройки доступа сохранятся. Окна приложения перезапустятся.";
    if (!service.older.empty())
        return filled("Версия службы: {} > {}. Потребуются права администратора.", text::tr(service.older),
                      product::version);
    return "Установите Q-Zandrel на этот ПК. Приложение работает в фоне и обеспечивает доступ ещё до входа в систему. "
           "Потребуются права администратора.";
}

// A failure goes first here, unlike in the title: after a failed reinstallation the title still
// asks about reinstalling, while the button says "Повторить".
Text action_of(const Installation& service) {
    if (!service.failure.empty()) return "Повторить";
    if (service.again) return "Переустановить";
    return service.older.empty() ? "Установить" : "Обновить";
}

}  // namespace

// The default result means a registered service with nothing to renew; a trial gets it without the
// service being looked at. For older_program and unknown, words take the place of a version in
// `older`, and install_prompt shows them after "Версия службы".
Installation look_at_service() {
    if (platform::variable("QZ_CLIENT_DIR")) return {};
    const auto service = lifecycle::service_state();
    switch (service.kind) {
        case lifecycle::ServiceState::not_registered:
            return {.registered = false};
        case lifecycle::ServiceState::older_program:
            return {.older = "старее 0.36a1"};
        case lifecycle::ServiceState::unknown:
            return {.older = "неизвестна"};
        case lifecycle::ServiceState::current:
            break;
    }
    // Compared in both directions, so equal versions leave both fields empty. A window of 1.2 with
    // a service of 1.1 gives older = "1.1"; the other way round gives newer = "1.2".
    if (is_newer(product::version, service.version)) return {.older = service.version};
    return {.newer = is_newer(service.version, product::version) ? service.version : ""};
}

void install_prompt(Ui& ui, View& view) {
    Installation& service = view.installation;
    const Text title = title_of(service);
    bool cancelled = false;
    const bool dismissed = dialog(ui, {.name = "qz-install-service", .title = title, .width = 438}, [&] {
        heading(ui, Icon::download, title);
        const auto explanation = [&] {
            label(ui, body_of(service));
            // While the installer runs, the failure of the run before it is hidden, as it may no
            // longer hold.
            if (service.failure.empty() || service.running) return;
            ui.space(8);
            failure_panel(ui, install_failure(service.failure));
        };
        ui.scroll({.name = "explanation", .shrinks = true, .shade = palette().surface}, explanation, [&] {
            ui.space(4);
            ui.row([&] {
                if (service.running) {
                    spinner(ui);
                    // Returning here leaves out both buttons, so a second installation can't be
                    // asked for during the first.
                    return label(ui, "Ожидаем установщик и подтверждение прав…", caption());
                }
                const auto kind = is_complete(service.failure) ? ButtonKind::secondary : ButtonKind::primary;
                if (button(ui, {.text = action_of(service), .kind = kind, .name = "install"})) view.done.install = true;
                cancelled = button(ui, {.text = "Отмена", .name = "cancel"});
            });
        });
    });
    // While the installer runs, closing is ignored and the dialog stays. Pressing "install"
    // doesn't close it either: it remains to show the progress or the failure.
    if (service.running || (!cancelled && !dismissed)) return;
    service.asks = false;
    // After a failure `again` is kept, so the dialog still speaks of reinstalling when it is
    // reopened. Otherwise it is cleared, or a later offer would carry the wrong words.
    if (service.failure.empty()) service.again = false;
}

// The button has two meanings. After a failure it opens the dialog with the details, and without
// one it asks for the installation directly, with no further question.
void unfinished_installation(Ui& ui, const Text& details, View& view) {
    Installation& service = view.installation;
    const bool failed = !service.failure.empty();
    ui.row([&] {
        ui.hinted(details, [&] {
            icon(ui, Icon::info, palette().warning);
            label(ui, failed ? "Установка не завершена" : "Q-Zandrel не установлен",
                  {.font = {13, Weight::medium}, .colour = palette().text_strong});
        });
        ui.spring();
        if (!button(ui, {.text = service.running ? "Устанавливаем…"
                                 : failed        ? "Подробнее"
                                                 : "Установить",
                         .kind = failed ? ButtonKind::secondary : ButtonKind::primary,
                         .enabled = !service.running,
                         .height = 32,
                         .name = "install-card"}))
            return;
        if (failed)
            service.asks = true;
        else
            view.done.install = true;
    });
}

void failure_panel(Ui& ui, const Failure& failure) {
    const Palette& colours = palette();
    ui.frame({.fill = colours.warning_soft, .border = faded(colours.warning, 0.35), .margin = {12, 12, 12, 12}}, [&] {
        ui.gap = 4;
        label(ui, failure.title, {.font = {14, Weight::medium}, .colour = colours.text_strong});
        label(ui, failure.text, {.font = {13}});
    });
    // Kept between frames. The chevron is drawn before a press is handled and the details after
    // it, so they unfold in the same frame and the chevron turns in the next.
    bool& open = ui.keep<bool>("details");
    if (pressable(ui, {.name = "details-chevron", .label = "Технические подробности"},
                  {.radius = 6, .margin = {8, 3, 8, 3}}, [&] {
                      ui.row([&] {
                          icon(ui, open ? Icon::chevron_down : Icon::chevron_right, colours.text_muted, 13);
                          label(ui, "Технические подробности", {.font = {13, Weight::medium}});
                      });
                  }))
        open = !open;
    if (!open) return;
    if (!failure.advice.empty()) label(ui, failure.advice, note());
    ui.scroll({.name = "details-text", .height = 180, .shrinks = true, .shade = colours.surface},
              [&] { selectable(ui, of_service(failure.details), {.font = {12.5}}); });
}

}  // namespace qz::desktop
