// Asks where a file is, or is to be. The dialog stands beside the window, which goes on meanwhile. `then` gets the path
// once the person has chosen one; a new question takes the place of an open one.
#pragma once
#include <functional>
#include <string>

#include "ui/text.h"

namespace qz::ui {

class Ui;

using Chosen = std::function<void(const std::string& path)>;

void pick_file(Ui& ui, Chosen then);

// `suggested` and `extension` ("json") fill in what the person leaves out; `kind` says what files of it are.
void save_file(Ui& ui, const std::string& suggested, const Text& kind, const std::string& extension, Chosen then);

}  // namespace qz::ui
