#include "desktop/screens/terminal_question.h"

#include <algorithm>

#include "desktop/screens/specialist.h"
#include "ui/kit.h"

namespace qz::desktop {

using namespace ui;

void terminal_question(Ui& ui, const WindowState& state, View& view) {
    const TerminalQuestion& question = *state.terminal;
    const auto session = std::ranges::find(state.sessions, question.session, &Session::id);
    std::optional<bool> allowed;
    const Text title = "Управление без открытия экрана";
    // It stays until it is answered or its session ends: neither Escape nor a click beside it says anything.
    (void)dialog(ui, {.name = "terminal-question", .title = title, .width = 400}, [&] {
        heading(ui, Icon::terminal, title);
        if (session != state.sessions.end())
            label(ui, filled("{}: {}", text::tr("Инициатор"), specialist_name(session->name)),
                  {.font = {14, Weight::medium}, .colour = palette().text_strong});
        label(ui,
              "Специалист просит отдельное разрешение управлять этим ПК без открытия экрана: запускать "
              "ограниченные команды.");
        label(ui, "До вашего решения ничего не запускается. Разрешение истекает автоматически.", note());
        ui.space(8);
        if (button(ui, {.text = "Запретить", .enabled = state.linked, .width = ui.width(), .name = "terminal-deny"}))
            allowed = false;
        if (button(ui, {.text = title, .enabled = state.linked, .width = ui.width(), .name = "terminal-allow"}))
            allowed = true;
    });
    if (allowed) view.done.terminal_answer = command::TerminalConsent{question.session, question.request, *allowed};
}

}  // namespace qz::desktop
