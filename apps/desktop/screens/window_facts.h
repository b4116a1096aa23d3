// What support needs to see the window as this person does; nothing about the person.
#pragma once
#include <string>
#include <string_view>

#include "platform/places.h"

namespace qz::desktop {

struct WindowFacts {
    std::string service_version;
    bool dark = false;
    double scale = 0, width = 0, height = 0;  // pixels a point; points
};
std::string metadata(const WindowFacts& facts);  // as JSON

// What went wrong, for the person; nothing when the file is there.
std::string_view save_facts(const platform::Path& file, const WindowFacts& facts);

}  // namespace qz::desktop
