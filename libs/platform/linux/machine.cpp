#include "platform/machine.h"

#include <arpa/inet.h>
#include <errno.h>
#include <ifaddrs.h>
#include <limits.h>
#include <malloc.h>
#include <mntent.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <sys/resource.h>
#include <sys/statvfs.h>
#include <systemd/sd-device.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <fstream>
#include <memory>
#include <set>
#include <sstream>

#include "platform/errors.h"
#include "platform/places.h"

namespace qz::platform {
namespace {

std::string first_line(const Path& file) {
    std::string line;
    std::getline(std::ifstream(file), line);
    return line;
}

// Sticks, cards and discs. A partition lies in its disk's folder.
bool is_removable(const Path& device) {
    std::error_code error;
    const auto disk = std::filesystem::canonical("/sys/class/block" / device.filename(), error);
    return !error && (first_line(disk / "removable") == "1" || first_line(disk.parent_path() / "removable") == "1");
}

// As people know it, from the system's table of devices; empty when it is not in there.
std::string model_of(const Path& device) {
    sd_device* found = nullptr;
    if (sd_device_new_from_syspath(&found, device.c_str()) < 0) return {};
    const std::unique_ptr<sd_device, sd_device* (*)(sd_device*)> owned(found, sd_device_unref);
    const char* model = nullptr;
    sd_device_get_property_value(found, "ID_MODEL_FROM_DATABASE", &model);
    return model ? model : "";
}

}  // namespace

std::string computer_name() {
    if (auto name = variable("COMPUTERNAME"); name && !name->empty()) return *name;
    char name[HOST_NAME_MAX + 1] = {};
    gethostname(name, HOST_NAME_MAX);
    return *name ? name : "localhost";
}

std::string machine_id() { return first_line("/etc/machine-id"); }

std::string system_name() {
    std::ifstream file("/etc/os-release");
    for (std::string line; std::getline(file, line);)
        if (constexpr std::string_view key = "PRETTY_NAME="; line.starts_with(key)) {
            line.erase(0, key.size());
            std::erase(line, '"');
            return line;
        }
    return "Linux";
}

Result<ProcessorTimes> processor_times() {
    std::ifstream file("/proc/stat");
    std::string word;
    ProcessorTimes times{};
    file >> word;
    // user, nice, system, idle, waiting for a disk, interrupts (2), stolen; guests are in the first two already
    for (int column = 0; column < 8; ++column) {
        std::uint64_t ticks = 0;
        if (!(file >> ticks)) return os_failure("/proc/stat", EIO);
        times.total += ticks;
        if (column == 3 || column == 4) times.idle += ticks;
    }
    return times;
}

void keep_no_large_memory() {
    mallopt(M_MMAP_THRESHOLD, 16 << 20);
    mallopt(M_TRIM_THRESHOLD, 128 << 20);
}

void give_back_freed_memory() { malloc_trim(0); }

void allow_many_handles() {
    constexpr rlim_t enough = 16384;
    rlimit limit{};
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= enough) return;
    limit.rlim_cur = std::min(limit.rlim_max, enough);
    setrlimit(RLIMIT_NOFILE, &limit);
}

Result<Memory> memory() {
    std::ifstream file("/proc/meminfo");
    Memory memory{};
    for (std::string line; std::getline(file, line);) {
        std::istringstream words(line);
        std::string name;
        std::uint64_t kib = 0;
        words >> name >> kib;
        if (name == "MemTotal:") memory.total = kib << 10;
        if (name == "MemAvailable:") memory.available = kib << 10;
    }
    if (!memory.total) return os_failure("/proc/meminfo", EIO);
    return memory;
}

Result<std::vector<Adapter>> adapters() {
    constexpr unsigned has_carrier = 1 << 16;  // IFF_LOWER_UP, which <net/if.h> lacks
    ifaddrs* first;
    if (getifaddrs(&first) != 0) return os_failure("getifaddrs");
    const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> all(first, freeifaddrs);
    std::vector<Adapter> adapters;
    for (auto* each = first; each; each = each->ifa_next) {
        if (!each->ifa_addr || !(each->ifa_flags & has_carrier)) continue;
        auto adapter = std::ranges::find(adapters, each->ifa_name, &Adapter::name);
        if (adapter == adapters.end()) adapter = adapters.insert(adapter, Adapter{.name = each->ifa_name});
        if (each->ifa_addr->sa_family == AF_INET) {
            const auto text = [](in_addr address) {
                char text[INET_ADDRSTRLEN];
                return std::string(inet_ntop(AF_INET, &address, text, sizeof text));
            };
            const auto address = reinterpret_cast<const sockaddr_in*>(each->ifa_addr)->sin_addr;
            adapter->addresses.push_back(text(address));
            const auto hosts =
                each->ifa_netmask ? ~reinterpret_cast<sockaddr_in*>(each->ifa_netmask)->sin_addr.s_addr : 0;
            if (std::popcount(hosts) > 1 && !(each->ifa_flags & IFF_LOOPBACK))
                adapter->broadcasts.push_back(text({address.s_addr | hosts}));
        } else if (each->ifa_addr->sa_family == AF_PACKET) {
            const auto* link = reinterpret_cast<const sockaddr_ll*>(each->ifa_addr);
            ByteArray<6> hardware;
            std::copy_n(link->sll_addr, hardware.size(), hardware.begin());
            if (link->sll_halen == hardware.size() && hardware != ByteArray<6>{}) adapter->hardware = hardware;
        }
    }
    return adapters;
}

std::vector<Disk> fixed_disks() {
    std::vector<Disk> disks;
    const std::unique_ptr<FILE, int (*)(FILE*)> mounts(setmntent("/proc/self/mounts", "r"), endmntent);
    std::set<std::string> seen;
    while (const auto* entry = mounts ? getmntent(mounts.get()) : nullptr) {
        const std::string place = entry->mnt_dir, device = entry->mnt_fsname;
        // The root is shown whatever it lies on; a device that is mounted twice, once.
        const bool disk = device.starts_with("/dev/") && !device.starts_with("/dev/loop") && !is_removable(device);
        struct statvfs room;
        if ((place != "/" && !disk) || !seen.insert(disk ? device : place).second ||
            statvfs(entry->mnt_dir, &room) != 0)
            continue;
        disks.push_back({place, room.f_blocks * room.f_frsize, room.f_bavail * room.f_frsize});
    }
    return disks;
}

std::vector<std::string> display_adapters() {
    std::vector<std::string> names;
    std::error_code error;
    for (const auto& card : std::filesystem::directory_iterator("/sys/class/drm", error)) {
        // "card0"; its outputs are "card0-DP-1" and so on
        const auto number = card.path().filename().native();
        if (!number.starts_with("card") || number.contains('-')) continue;
        if (auto model = model_of(card.path() / "device"); !model.empty()) {
            names.push_back(std::move(model));
            continue;
        }
        std::ifstream facts(card.path() / "device/uevent");
        std::string driver, model;
        for (std::string line; std::getline(facts, line);) {
            if (line.starts_with("DRIVER=")) driver = line.substr(7);
            if (line.starts_with("PCI_ID=")) model = " " + line.substr(7);
        }
        if (!driver.empty()) names.push_back(driver + model);
    }
    std::ranges::sort(names);
    return names;
}

}  // namespace qz::platform
