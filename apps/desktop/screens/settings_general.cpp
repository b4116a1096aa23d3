#include "desktop/profile/autorun.h"
#include "desktop/screens/settings.h"

namespace qz::desktop {
namespace {

using namespace ui;

void language_card(Ui& ui) {
    card(ui, Icon::globe, "Язык интерфейса", {}, [&] {
        bool& failed = ui.keep<bool>("failed");
        if (const auto chosen = language_choice(ui, text::language())) {
            failed = !text::set_language(*chosen);
            ui.window.repaint_after(0);
        }
        if (failed) label(ui, "Не удалось сохранить язык интерфейса", {.colour = palette().danger});
    });
}

void start_card(Ui& ui, View& view) {
    card(ui, Icon::monitor, "Запуск", "Вход в систему", [&] {
        const bool on = autorun_on();
        if (!toggle_row(ui, {.title = "Запускать при входе в систему",
                             .hint = "После входа в систему программа запустится свёрнутой в область уведомлений",
                             .on = on,
                             .name = "autorun"}))
            return;
        if (const auto changed = set_autorun(!on); !changed)
            view.status.error(ui, of_service(changed.error().text));
        else
            view.status.info(ui, on ? "Автозапуск выключен" : "Автозапуск включён");
    });
}

}  // namespace

void general_tab(Ui& ui, const WindowState& state, View& view) {
    language_card(ui);
    start_card(ui, view);
    transfer_card(ui, state, view);
    master_password_card(ui, state, view);
}

}  // namespace qz::desktop
