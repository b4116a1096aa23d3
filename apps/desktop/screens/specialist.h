// How the window speaks of the one who is or wants to be connected.
#pragma once
#include <string>

#include "base/text.h"
#include "text/text.h"

namespace qz::desktop {

inline std::string specialist_name(std::string_view given) {
    const std::string name(trim(without_controls(given, " ")));
    // The second is the service's word for one without a name.
    return name.empty() || name == "коллега" ? std::string(text::tr("Специалист")) : name;
}

}  // namespace qz::desktop
