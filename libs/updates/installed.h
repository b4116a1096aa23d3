// Which version of the Client or the Admin program this PC has. Both are installed beside the service.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "channel/events.h"
#include "platform/places.h"

namespace qz::updates {

struct Installed {
    enum Kind {
        absent,
        unreadable,    // something is there: a very old version, or a damaged one
        program,       // `version` is that of the program
        service_only,  // `version` is that of the service; the program is missing
    };
    Kind kind = absent;
    std::string version{};

    bool covers(std::string_view release) const;  // it is that release or a newer one
    bool older_than(std::string_view release) const;
};

Installed installed(std::uint8_t component, const platform::Path& folder = platform::own_image().parent_path());
std::string text_of(const Installed& installed, std::uint8_t component);  // for people

// What people are told when there is nothing newer.
event::UpdateNotice no_offer(std::uint8_t component, const Installed& installed);

// The programs that are renewed without being asked for: those that are there. Without any, the Client program stands
// for the service.
std::vector<std::uint8_t> renewed_components(const platform::Path& folder = platform::own_image().parent_path());

}  // namespace qz::updates
