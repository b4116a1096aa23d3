// What the window keeps for the person who uses it: small files in a folder of his own.
#pragma once
#include <string_view>

#include "platform/places.h"

namespace qz::desktop {

platform::Path own_folder();
platform::Path own_file(std::string_view name);
// Copies what older versions kept in the service's folder, once in all. own_file sees to it.
void bring_older_files(const platform::Path& folder);

}  // namespace qz::desktop
