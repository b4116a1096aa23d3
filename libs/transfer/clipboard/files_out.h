// Sends copied files to the peers, so that they can be pasted there.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "base/loop.h"
#include "proto/files.h"

namespace qz::clip {

// The way to all peers that may have the files, whoever that is at the moment.
struct FileRoad {
    std::function<bool(const proto::FileMsg&)> send;  // false when nobody took it
    std::function<std::size_t()> room;                // messages that all of them would take now
    std::function<std::uint32_t()> next_number;       // of a transfer
    std::function<void(std::string_view name, std::uint64_t size)> offered;
};

// Ends when all is sent or nobody takes it any more. Files that the person at this PC may not read, empty ones and
// folders are left out.
Task<> send_copied_files(Pool& pool, std::vector<std::string> paths, FileRoad road);

}  // namespace qz::clip
