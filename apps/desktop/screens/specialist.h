// How the window speaks of the one who is or wants to be connected.
#pragma once
#include <string>

#include "base/text.h"
#include "text/text.h"

namespace qz::desktop {

inline std::string specialist_name(std::string_view given) {
    const std::string name(trim(without_controls(given, " ")));
    return name.empty() ? std::string(text::tr("Специалист")) : name;
}

}  // namespace qz::desktop
