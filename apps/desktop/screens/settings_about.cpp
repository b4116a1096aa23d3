#include "base/product.h"
#include "desktop/screens/settings.h"
#include "platform/machine.h"

namespace qz::desktop {

using namespace ui;

namespace {

void program_card(Ui& ui) {
    ui.frame(panel_frame(), [&] {
        about_mascot(ui, [&] { about_header(ui, "Система удалённого доступа"); });
        ui.space(8);
        value_row(ui, {.name = "Версия", .value = as_is(product::client.version), .height = 28});
        value_row(ui, {.name = "Система", .value = as_is(platform::system_name()), .separator = false, .height = 28});
    });
}

void rights_card(Ui& ui, View& view) {
    card(ui, Icon::book, "Право и лицензии", "Соглашение и авторские права", [&] {
        if (button(ui, {.text = "Лицензионное соглашение", .width = ui.width(), .name = "open-license"}))
            view.agreement = true;
        label(ui, "Используя программу, вы принимаете условия соглашения.", note());
    });
}

}  // namespace

void about_tab(Ui& ui, const WindowState& state, View& view) {
    program_card(ui);
    update_card(ui, state, view);
    components_card(ui, state, view);
    window_facts_card(ui, state, view);
    rights_card(ui, view);
    journals_card(ui, state, view);
    diagnostics_card(ui, state, view);
}

}  // namespace qz::desktop
