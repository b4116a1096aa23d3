// The one object that a program with a window begins with: sets up Qt, loads the fonts, lets screen readers in.
#pragma once
#include <QApplication>

namespace qz::ui {

class Application : public QApplication {
public:
    Application(int& argc, char** argv);  // ends the process when there is no display
};

// Menus, hints and file dialogs in the colours of the theme.
void dress_dialogs();

}  // namespace qz::ui
