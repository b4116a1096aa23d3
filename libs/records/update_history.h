// What this PC remembers of the releases that the release key has proven, so that nobody can lead it back to an older
// one. It is signed with the key of the system's owner.
#pragma once
#include <array>
#include <string_view>

namespace qz::records {

// Earlier versions keep "update-client-seen.bin", and whatever they were offered: a forged one ended all updates.
inline constexpr std::array<std::string_view, 2> update_history_files{"update-client-proven.bin",
                                                                      "update-admin-proven.bin"};

}  // namespace qz::records
