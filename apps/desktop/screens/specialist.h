// How the window speaks of the one who is or wants to be connected.
#pragma once
#include <fmt/format.h>

#include <string>

#include "base/text.h"
#include "desktop/link/window_state.h"
#include "state/policies.h"
#include "text/text.h"
#include "ui/labels.h"
#include "ui/text.h"

namespace qz::desktop {

// In quotation marks, so that nobody takes what he calls himself for words of ours.
inline std::string specialist_name(std::string_view given) {
    const std::string name = person_name(given);
    // The others are the service's words for one without a name.
    if (name.empty() || name == invite::nameless || name == "Специалист") return std::string(text::tr("Специалист"));
    return text::format("«{}»", name);
}

// Behind his number, or his address in the local network.
inline std::string specialist_line(const Session& session) {
    const std::string from = session.lan ? session.number : ui::group_number(session.number);
    const std::string name = ui::isolated(specialist_name(session.name));
    const bool known = session.lan ? !from.empty() : from.size() == 11;
    return known ? fmt::format("{} · {}", from, name) : name;
}
inline std::string specialist_line(const Request& request) {
    return specialist_line(
        Session{.name = request.name, .number = request.lan ? request.address : request.number, .lan = request.lan});
}

}  // namespace qz::desktop
