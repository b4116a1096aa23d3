#pragma once
#include <array>
#include <cstdint>

namespace qz {

// What people can choose as the largest size of a received file, in MB. 0: none are received.
inline constexpr std::array<std::uint16_t, 6> file_limits{0, 1, 10, 50, 100, 2048};

}  // namespace qz
