#include "updates/installed.h"

#include <utility>

#include "base/version.h"
#include "channel/eye.h"

namespace qz::updates {

bool Installed::covers(std::string_view release) const {
    return kind >= program && parse_version(version) && parse_version(release) && !is_newer(release, version);
}

bool Installed::older_than(std::string_view release) const {
    return kind == unreadable ? parse_version(release).has_value() : kind >= program && is_newer(release, version);
}

std::string installed_text(std::uint8_t component, const Installed& installed) {
    switch (installed.kind) {
        case Installed::absent:
            return std::string(program_version(component == 2 ? WindowRole::Admin : WindowRole::Client));
        case Installed::unreadable:
            return "старее 0.36a1";
        case Installed::program:
            return installed.version;
        case Installed::service_only:
            return installed.version + " (только служба)";
    }
    std::unreachable();
}

}  // namespace qz::updates
