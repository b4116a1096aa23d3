// Asks where a file is, or is to be. Frames wait meanwhile; nothing when the person thinks better of it.
#pragma once
#include <optional>
#include <string>

#include "ui/text.h"

namespace qz::ui {

class Ui;

std::optional<std::string> pick_file(Ui& ui);

// `suggested` and `extension` ("json") fill in what the person leaves out; `kind` says what files of it are.
std::optional<std::string> save_file(Ui& ui, const std::string& suggested, const Text& kind,
                                     const std::string& extension);

}  // namespace qz::ui
