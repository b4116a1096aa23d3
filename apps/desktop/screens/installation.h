// Installing, updating and repairing this PC's service from the window.
#pragma once
#include <string>

#include "ui/text.h"
#include "ui/ui.h"

namespace qz::desktop {

struct View;

struct Installation {
    bool registered = true;  // there is a service
    std::string older;       // what is said of its version when it has to be renewed
    std::string newer;       // its version, when this window has to be renewed and the person doesn't know
    bool asks = false;       // whether to install
    bool again = false;      // over a service that works
    bool running = false;    // the installer
    std::string failure;     // of its last run, in Russian

    bool unfinished() const { return !registered || !failure.empty(); }
};
// A trial's service needs no installation.
Installation look_at_service();

void install_prompt(ui::Ui& ui, View& view);
// That the service is missing, or what became of installing it; `details` while the pointer rests there.
void unfinished_installation(ui::Ui& ui, const ui::Text& details, View& view);

struct Failure {
    ui::Text title, text, advice;
    std::string_view details;  // in Russian, for support
};
void failure_panel(ui::Ui& ui, const Failure& failure);

}  // namespace qz::desktop
