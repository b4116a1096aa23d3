// What the main screen is put together from.
#pragma once
#include "desktop/link/window_state.h"
#include "desktop/screens/view.h"

namespace qz::desktop {

// While a specialist asks to be let in, or works here
void request_card(ui::Ui& ui, const Request& request, const WindowState& state, View& view);
Answer let_in(const Request& request, const View& view);  // with what was chosen for him on the card
// Whether the question that is being drawn has been before the person's eyes for a second. Where it follows somebody
// else's, each press puts that off, as it was meant for him, but never beyond three seconds.
bool was_looked_at(ui::Ui& ui, bool follows = false);
// What the person types on for another program is no answer either.
void take_typing(ui::Ui& ui);
// Whether the panel may be out of sight, below a question or above the chat of a low window: the title bar has the
// button that ends a session then.
bool panel_can_hide(const ui::Ui& ui, const WindowState& state);
void session_panel(ui::Ui& ui, const WindowState& state, View& view);
void terminal_question(ui::Ui& ui, const WindowState& state, View& view);
void chat_panel(ui::Ui& ui, const WindowState& state, View& view, double height);
std::string duration_text(Clock::duration time);  // "1:02:03"

inline constexpr auto code_comes_later = "Код появится после соединения — сверьте его тогда";
// Whoever can't see hears a text of tell_once() before he gets to the buttons.
std::string spaced_code(std::string_view check_code);  // "123 456"
void check_code(ui::Ui& ui, std::string_view digits, const ui::Text& advice, double height = 0);
void check_code_frame(ui::Ui& ui, double height, const ui::Content& content);
void tell_once(ui::Ui& ui, const ui::Text& text);

std::string clock_text(WallTime time);  // "14:05"

// Else
void number_card(ui::Ui& ui, const WindowState& state, View& view);
void local_network_card(ui::Ui& ui, const WindowState& state, View& view);
void access_card(ui::Ui& ui, const WindowState& state, View& view);
void support_tiles(ui::Ui& ui, View& view);

}  // namespace qz::desktop
