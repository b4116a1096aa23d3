// A folder travels as one archive file:
//
//   "QZFOLDER1\n"
//   for each entry    32-bit length of its name, 64-bit size (all ones: a folder), name, content of a file
//   32-bit 0
//
// Numbers are little-endian. Names are paths below the folder with "/" between their parts; a folder comes before what
// lies in it.
#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

#include "transfer/staged.h"

namespace qz::transfer {

// The path of an entry below its folder; nothing when its name is not safe on every system.
std::optional<Path> folder_relative_path(std::string_view name);

// Writes the archive of `source` and tells how many files it has. No link is followed, nor stands one in the path.
Result<std::uint32_t> pack_folder(const Path& source, const platform::Handle& archive, const Stop& stop);

struct UnpackLimits {
    std::uint32_t files;      // exactly so many
    std::uint64_t file_size;  // of each at most; 0: none may arrive
};
Result<> unpack_folder(const platform::Handle& archive, const platform::Handle& target, const UnpackLimits& limits,
                       const Stop& stop);

}  // namespace qz::transfer
