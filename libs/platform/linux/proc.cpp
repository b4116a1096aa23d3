#include "platform/linux/proc.h"

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "platform/errors.h"

namespace qz::platform {
namespace {

// Plain calls only: a forked process uses this too.
std::string read_proc(pid_t id, const char* file) {
    char path[64], text[1024];
    std::snprintf(path, sizeof path, "/proc/%d/%s", int(id), file);
    const int handle = open(path, O_RDONLY | O_CLOEXEC);
    if (handle < 0) return {};
    const auto size = read(handle, text, sizeof text);
    close(handle);
    return size > 0 ? std::string(text, size) : std::string();
}

}  // namespace

Result<Path> image_at(const std::string& link) {
    char target[PATH_MAX];
    const auto size = readlink(link.c_str(), target, sizeof target);
    if (size < 0) return os_failure(link);
    std::string_view image(target, size);
    constexpr std::string_view replaced = " (deleted)";
    if (image.ends_with(replaced)) image.remove_suffix(replaced.size());
    return Path(image);
}

Result<ProcStat> proc_stat(pid_t id) {
    const auto text = read_proc(id, "stat");
    // The name may itself hold brackets and blanks.
    const auto begin = text.find('('), end = text.rfind(')');
    if (end == std::string::npos) return os_failure("process " + std::to_string(id), ESRCH);
    ProcStat stat{.id = id, .name = text.substr(begin + 1, end - begin - 1)};
    unsigned long long started;
    long long resident;
    const int read =
        std::sscanf(text.c_str() + end + 1,
                    " %c %d %*d %*d %*d %*d %*u %*u %*u %*u %*u %*u %*u %*d %*d %*d %*d %*d %*d %llu %*u %lld",
                    &stat.state, &stat.parent, &started, &resident);
    if (read != 4) return os_failure("process " + std::to_string(id), EIO);
    stat.started = started;
    stat.resident = resident;
    return stat;
}

std::vector<ProcStat> all_proc_stats() {
    std::vector<ProcStat> all;
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir("/proc"), closedir);
    while (const auto* entry = folder ? readdir(folder.get()) : nullptr)
        if (const int id = std::atoi(entry->d_name))
            if (auto stat = proc_stat(id)) all.push_back(std::move(*stat));
    std::ranges::sort(all, {}, &ProcStat::id);
    return all;
}

std::uint64_t private_pages(pid_t id) {
    unsigned long long resident = 0, shared = 0;
    std::sscanf(read_proc(id, "statm").c_str(), "%*u %llu %llu", &resident, &shared);
    return resident - std::min(resident, shared);
}

}  // namespace qz::platform
