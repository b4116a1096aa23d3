#include "diag/log.h"

#include <fcntl.h>
#include <fmt/chrono.h>

#include <cerrno>
#include <cstdio>
#include <mutex>

#include "base/local_time.h"
#include "base/product.h"
#include "platform/errors.h"
#include "platform/locks.h"
#include "platform/places.h"

namespace qz {
namespace {

constexpr std::uint64_t log_limit = 0x100000;
// Longer than any healthy writer holds the log; a stopped process must not stop the others.
constexpr auto lock_limit = 20ms;

std::mutex file_gate;
std::mutex sink_gate;
std::function<void(std::string_view)> log_sink;

// As it was at the start: the file may be replaced while the program runs.
std::string& program_name() {
    static std::string name = [] {
        const auto image = platform::own_image();
        return image.empty() ? "qzandrel" : image.stem().string();
    }();
    return name;
}

platform::Path folder_of(const std::string& program) {
    const bool among_state = platform::variable("QZ_CLIENT_DIR") || program.find("service") != std::string::npos;
    return (among_state ? platform::default_state_dir() : platform::local_data() / "Q-Zandrel") / "logs";
}

void append_line(const platform::Path& path, const std::string& program, std::string_view line) {
    std::error_code error;
    std::filesystem::create_directories(path, error);
    const platform::Handle folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder) return;

    // Several processes write one log: only who holds its lock may decide that it is full.
    const auto log = program + ".log";
    const auto lock = platform::lock_private_file(path / ("." + program + ".lock"), lock_limit);
    if (lock)
        if (const auto found = platform::info_of(folder, log); found && found->size > log_limit)
            (void)platform::rename_in(folder, log, program + ".old.log", true);
    // That the disk is full, or takes no more writes, has to be said somewhere.
    if (const auto done = platform::append_to(folder, log, as_bytes(line));
        !done && (done.error().code == platform::code_of(ENOSPC) || done.error().code == platform::code_of(EROFS)))
        std::fputs(std::string(line).c_str(), stderr);
}

}  // namespace

void write_log(std::string_view text) try {
    {
        std::lock_guard hold(sink_gate);
        if (log_sink) log_sink(text);
    }
    std::lock_guard hold(file_gate);
    auto line = fmt::format("{:%Y-%m-%d %H:%M:%S} {} {}", local_time(), product::service.version, text);
    for (char& c : line)
        if (c == '\r' || c == '\n') c = ' ';
    line += '\n';

    const auto& program = program_name();
    append_line(folder_of(program), program, line);
} catch (...) {
    // Whoever logs has something better to do than to deal with this.
}

void log_as(std::string name) {
    std::lock_guard hold(file_gate);
    program_name() = std::move(name);
}

std::filesystem::path log_folder() { return folder_of(program_name()); }

void forward_log(std::function<void(std::string_view)> sink) {
    std::lock_guard hold(sink_gate);
    log_sink = std::move(sink);
}

}  // namespace qz
