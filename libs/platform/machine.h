// Facts about this PC. Each can fail alone. How long it has been running: Clock::now().
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"

namespace qz::platform {

std::string computer_name();  // COMPUTERNAME, else the host name; never empty
std::string machine_id();     // of this installation of the system; a copy of its disk gets one of its own
std::string system_name();    // such as "Debian GNU/Linux 12 (bookworm)"

// Since the start of the PC, all processors together; the load is what grew between two readings.
struct ProcessorTimes {
    std::uint64_t idle, total;
};
Result<ProcessorTimes> processor_times();

struct Memory {
    std::uint64_t total, available;  // bytes
};
Result<Memory> memory();
void give_back_freed_memory();  // all that this process keeps for later
// From now on this process gives large blocks (16 MiB and more) back as soon as they are freed.
void keep_no_large_memory();
// From now on this process may have as many files and connections open as a busy service needs.
void allow_many_handles();

// One network adapter that is up, in the system's order.
struct Adapter {
    std::string name;
    std::vector<std::string> addresses;    // IPv4
    std::vector<std::string> broadcasts;   // one for each network that it reaches several PCs in
    std::optional<ByteArray<6>> hardware;  // nothing when it has none
};
Result<std::vector<Adapter>> adapters();

struct Disk {
    std::string name;           // where it is mounted
    std::uint64_t total, free;  // bytes; free to ordinary users
};
std::vector<Disk> fixed_disks();

std::vector<std::string> display_adapters();  // by model, or such as "i915 8086:9A49"

}  // namespace qz::platform
