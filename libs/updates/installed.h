// Which version of the Client or the Admin program this PC has.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace qz::updates {

struct Installed {
    enum Kind {
        absent,
        unreadable,    // something is there: a very old version, or a damaged one
        program,       // `version` is that of the program
        service_only,  // ... of the service, without a program
    };
    Kind kind = absent;
    std::string version{};

    bool covers(std::string_view release) const;  // it is that release or a newer one
    bool older_than(std::string_view release) const;
};

// As people read it.
std::string installed_text(std::uint8_t component, const Installed& installed);

}  // namespace qz::updates
