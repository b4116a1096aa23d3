// The settings. A tab is a function that draws its cards, each of them a group of settings. A control shows what the
// service said last: it changes when the answer has come, and stays as it was when the service refuses.
#pragma once
#include "desktop/screens/background.h"
#include "desktop/screens/screens.h"
#include "ui/kit.h"

namespace qz::desktop {

DrawScreen general_tab, access_tab, files_tab, network_tab, about_tab;
// Cards with a file of their own
DrawScreen transfer_card, master_password_card, access_password_card, access_code_card, journals_card, diagnostics_card,
    components_card, window_facts_card, update_card;

void card(ui::Ui& ui, ui::Icon icon, const ui::Text& title, const ui::Text& subtitle, const ui::Content& content);

// A file or folder, in the program that this desktop has for it; says so when nothing opened.
void open_outside(ui::Ui& ui, View& view, const platform::Path& path);
void open_received_files(ui::Ui& ui, View& view, bool linked);
// Where the person wants it, in one go.
bool save_text(const platform::Path& file, std::string_view text);

// Brings a button into sight when the person came here for its card.
void show_if_looked_for(ui::Ui& ui, View& view, SupportCard card, std::string_view button);

inline constexpr auto no_link = "Нет связи со службой";

// Dialogs above the window
void master_gate(ui::Ui& ui, View& view);
void apply_import(ui::Ui& ui, const WindowState& state, View& view);

// A field whose eye shows what is typed.
ui::TextFieldResponse secret_field(ui::Ui& ui, std::string& text, ui::TextField field, const ui::Text& show,
                                   const ui::Text& hide);

// What specialists with the password may do: with the change that the service hasn't answered yet, and a change of it.
std::uint32_t latest_rights(const WindowState& state, const View& view);
bool leaves_none(std::uint32_t rights);  // the service would take that for the usual ones
void ask_for_rights(View& view, std::uint32_t rights, ClientCommand command);

}  // namespace qz::desktop
