// Whether a specialist may run commands here besides what he sees and does on the screen.
#include <algorithm>

#include "desktop/screens/main_screen.h"
#include "desktop/screens/specialist.h"
#include "ui/kit.h"

namespace qz::desktop {

using namespace ui;

void terminal_question(Ui& ui, const WindowState& state, View& view) {
    const TerminalQuestion& question = *state.terminal;
    const auto session = std::ranges::find(state.sessions, question.session, &Session::id);
    std::optional<bool> allowed;
    Frame frame = panel_frame();
    frame.border = palette().warning;
    frame.border_width = 1.5;
    frame.margin = {16, 16, 16, 16};
    const auto content = [&] {
        const bool ready = was_looked_at(ui) && state.linked;
        take_typing(ui);
        heading(ui, Icon::terminal, "Управление без открытия экрана");
        if (session != state.sessions.end())
            label(ui, as_is(specialist_line(*session)),
                  {.font = {14, Weight::medium}, .colour = palette().text_strong, .cut = true});
        label(ui,
              "Специалист просит разрешение выполнять на этом ПК любые команды от вашего имени. На экране их не "
              "видно.");
        label(ui, "До вашего решения ничего не запускается. «Завершить» отнимает и это разрешение.", note());
        ui.space(4);
        ui.first_by_tab([&] {
            if (button(ui, {.text = "Запретить", .enabled = ready, .width = ui.width(), .name = "terminal-deny"}))
                allowed = false;
            if (button(ui, {.text = "Разрешить команды на 5 минут",
                            .enabled = ready,
                            .width = ui.width(),
                            .name = "terminal-allow"}))
                allowed = true;
        });
    };
    ui.part(to_hex(question.request), [&] { ui.frame(frame, content); });
    if (allowed) view.done.terminal_answer = command::TerminalConsent{question.session, question.request, *allowed};
}

}  // namespace qz::desktop
