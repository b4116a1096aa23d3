// What a PC tells about itself.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace qz::proto {

// Published to the server, for those who have this PC in their address book.
struct HostInfo {
    std::string os;
    std::uint64_t uptime_secs;
    std::uint8_t cpu_load;     // percent
    std::uint8_t ram_percent;  // in use
    bool user_session;
};

// Asked for by a specialist, in a session or on the local network.
struct DiagnosticsCard {
    std::uint8_t cpu_percent;
    std::uint32_t memory_total_mb;
    std::uint32_t memory_used_mb;
    std::uint8_t memory_load_percent;
    std::string network;
    std::uint64_t uptime_s;
    std::string disks;
    std::vector<std::string> processes;
    std::string displays;
};

struct MonitorCard {
    std::uint8_t index;
    std::uint16_t width;
    std::uint16_t height;
    bool primary;
};

}  // namespace qz::proto
