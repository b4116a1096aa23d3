// What every screen is given besides what the service tells: the window's own side, and a place to say what the person
// did.
//
//     void lan_card(Ui& ui, const WindowState& state, View& view) {
//         if (toggle_row(ui, {.title = "Только локальная сеть", .on = state.lan_only}))
//             view.send({command::SetLanOnly{!state.lan_only}});
//     }
//
// A screen is one function in a file of its own, named in screens.cpp. It draws and notes; it neither sends nor waits.
// The shell does what was noted once the frame is drawn.
#pragma once
#include <functional>
#include <vector>

#include "channel/commands.h"
#include "desktop/screens/confirmation.h"
#include "ui/status.h"

namespace qz::desktop {

enum class Screen { main, settings, first_steps, agreement };
enum class SettingsTab { general, access, files, network, about };

struct Sending {
    ClientCommand command;
    ui::Text sent = {};  // said once the link has it
    ui::Text unsent = "Запрос не отправлен: нет связи со службой";
    std::function<void()> then = {};  // once the link has it, such as emptying the field where it was typed
};

struct Answer {  // to a specialist who asks to connect
    std::string request;
    bool allow = false;
    std::uint8_t rights = 0;
};

struct View {
    Screen screen = Screen::main;
    SettingsTab tab = SettingsTab::general;
    ui::Status status;  // the line at the lower right

    // What lies above the screens, the first that there is (layers.cpp).
    std::optional<Confirmation> update;

    // What the person did in this frame.
    std::vector<Sending> sendings;
    std::vector<Answer> answers;
    void send(Sending sending) { sendings.push_back(std::move(sending)); }
};

}  // namespace qz::desktop
