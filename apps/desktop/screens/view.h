// What a screen is given besides what the service tells (link/window_state.h): the window's own side, and a place to
// note what the person did.
//
//     void lan_card(Ui& ui, const WindowState& state, View& view) {
//         if (toggle_row(ui, {.title = "Только локальная сеть", .on = state.lan_only}))
//             view.done.send({command::SetLanOnly{!state.lan_only}});
//     }
//
// A screen is one function in a file of its own and a line in screens.cpp. It draws and notes: it neither sends nor
// waits. The shell does what was noted once the frame is drawn (shell/client_window.cpp).
#pragma once
#include <array>
#include <map>
#include <variant>
#include <vector>

#include "channel/commands.h"
#include "desktop/link/settings_file.h"
#include "desktop/link/window_state.h"
#include "desktop/screens/confirmation.h"
#include "desktop/screens/installation.h"
#include "ui/status.h"

namespace qz::desktop {

enum class Screen { main, settings, first_steps, agreement };
inline constexpr std::array screen_names{"main", "settings", "wizard", "license"};  // for tests
enum class SettingsTab { general, access, files, network, about };
enum class SupportCard { none, journals, diagnostics };

struct Sending {
    ClientCommand command;
    ui::Text sent = {};  // said when the link has taken it
    ui::Text unsent = "Запрос не отправлен: нет связи со службой";
    std::size_t* wish = nullptr;  // gets its number, by which the state knows the outcome; 0 when it wasn't sent
};

// To a specialist who asks to be let in: with a level, or with the rights that were chosen.
using Answer = std::variant<command::ConsentAnswer, command::ConsentMask>;

struct Done {
    std::vector<Sending> sendings;
    std::optional<Answer> answer;
    std::optional<command::TerminalConsent> terminal_answer;
    std::optional<Screen> go_to;
    bool copy_number = false;        // of this PC
    bool look_at_service = false;    // starts it when it doesn't run
    bool install = false;            // the service
    bool saw_chat = false;           // nothing in it is new any more
    bool hid_session_ended = false;  // the note that the last session is over

    void send(Sending sending) {
        if (sending.wish) *sending.wish = Wish::next;
        sendings.push_back(std::move(sending));
    }
};

// Several rights travel together. The next change builds on the last one sent until the service's answer is here.
struct AskedRights {
    std::uint32_t rights = 0;
    std::size_t wish = 0;
};

struct View {
    Screen screen = Screen::main;
    SettingsTab tab = SettingsTab::general;
    std::size_t ways_to_settings = 0;            // taken from the main screen: each leads to a tab's top
    SupportCard looked_for = SupportCard::none;  // comes into sight when the tab is drawn
    bool knows_master_password = false;          // the person; opens the settings once
    AskedRights asked_rights;
    // Whoever hangs up and calls again, from the same number or address, meets the choice that was made for him.
    std::map<std::string, std::uint32_t> rights_of_callers;
    ui::Status status;  // the line at the lower right

    Installation installation;

    // What lies above the screens (layers.cpp).
    bool master_gate = false;
    std::optional<Confirmation> access_reset, settings_import;
    FileSettings imported;
    std::optional<std::vector<std::size_t>> import_wishes;  // until all have their answer
    std::string import_problem;                             // with the part of them that is not the service's
    std::optional<Confirmation> update;
    bool news = false, agreement = false;  // to read

    Done done;  // in this frame
};

}  // namespace qz::desktop
