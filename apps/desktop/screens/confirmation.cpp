#include "desktop/screens/confirmation.h"

#include "ui/kit.h"

namespace qz::desktop {

using namespace ui;

bool confirmed(Ui& ui, std::string_view name, std::optional<Confirmation>& asked) {
    if (!asked) return false;
    const Confirmation question = *asked;
    bool yes = false, no = false;
    no |= dialog(ui, {.name = name, .title = question.title}, [&] {
        label(ui, question.title, {.font = {17, Weight::bold}, .colour = palette().text_strong});
        ui.space(4);
        ui.scroll(
            {.name = "text", .shrinks = true, .shade = palette().surface}, [&] { label(ui, question.text); },
            [&] {
                ui.space(12);
                ui.row([&] {
                    yes = button(ui, {.text = question.confirm,
                                      .kind = question.danger ? ButtonKind::danger : ButtonKind::primary,
                                      .name = "confirm"});
                    no = button(ui, {.text = "Отмена", .name = "cancel"});
                });
            });
        if (!question.danger && !question.needs_click && !no && ui.take_key(Qt::Key_Return)) yes = true;
    });
    if (yes || no) asked.reset();
    return yes && !no;
}

}  // namespace qz::desktop
