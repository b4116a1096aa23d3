#include "updates/work.h"

namespace qz::updates {

std::string_view component_name(std::uint8_t component) { return component == 2 ? "admin" : "client"; }

event::UpdateNotice no_offer(std::uint8_t component, const Installed& installed) {
    return {.component = component, .installed = installed_text(component, installed)};
}

}  // namespace qz::updates
