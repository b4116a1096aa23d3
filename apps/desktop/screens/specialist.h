// How the window speaks of the one who is or wants to be connected.
#pragma once
#include <string>

#include "base/text.h"
#include "state/policies.h"
#include "text/text.h"

namespace qz::desktop {

// In quotation marks, so that nobody takes what he calls himself for words of ours.
inline std::string specialist_name(std::string_view given) {
    const std::string name = person_name(given);
    // The others are the service's words for one without a name.
    if (name.empty() || name == invite::nameless || name == "Специалист") return std::string(text::tr("Специалист"));
    return text::format("«{}»", name);
}

}  // namespace qz::desktop
