// What starts when a person signs in: desktop entries of his own, and those of the PC for everybody.
#pragma once
#include <string>
#include <string_view>

#include "base/result.h"
#include "platform/places.h"

namespace qz::platform {

// `file` names an entry, without ".desktop". The person's own counts before the PC's of the same name.
bool starts_at_sign_in(std::string_view file);
bool has_own_autostart(std::string_view file);  // also one that switches the PC's off

struct Autostart {
    std::string_view title;  // of the program, for the list of what starts
    Path program;
    std::string_view argument;
};
Result<> start_at_sign_in(std::string_view file, const Autostart& entry);        // for this person
Result<> start_at_every_sign_in(std::string_view file, const Autostart& entry);  // for everybody on this PC
Result<> dont_start_at_sign_in(std::string_view file);

// A program as a desktop entry's command names it.
std::string desktop_quoted(const Path& program);

}  // namespace qz::platform
