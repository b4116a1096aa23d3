#include "platform/processes.h"

#include <errno.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <future>
#include <thread>

#include "base/loop.h"
#include "platform/errors.h"
#include "platform/linux/proc.h"
#include "platform/linux/spawn.h"

namespace qz::platform {
namespace {

// The system kills a process "with its parent" when the thread that started it ends. This one lasts.
Pool& lasting_thread() {
    static auto& thread = *new Pool(1);
    return thread;
}

// When systemd stops a service it ends all that came of it, save what has a scope of its own. A person's program gets
// one among his others: only there does the desktop ask him for a password on its behalf.
Launch in_own_scope(Launch launch) {
    if (geteuid() != 0 || variable("QZ_PLATFORM_ROOT") || access("/run/systemd/system", F_OK) != 0) return launch;
    std::vector<std::string> command;
    const auto add = [&](const std::vector<std::string>& more) {
        command.insert(command.end(), more.begin(), more.end());
    };
    const auto add_scope = [&](const char* whose) {
        add({"/usr/bin/systemd-run", whose, "--scope", "--collect", "--quiet", "--"});
    };
    const auto runtime = launch.user ? fmt::format("/run/user/{}", launch.user->id) : "";
    const bool among_his = launch.user && access((runtime + "/systemd/private").c_str(), F_OK) == 0;
    if (!among_his) add_scope("--system");
    if (launch.user) {
        // Nobody's programs start in somebody else's environment.
        add({"/usr/bin/setpriv", fmt::format("--reuid={}", launch.user->id),
             fmt::format("--regid={}", launch.user->group), "--init-groups", "/usr/bin/env", "--ignore-environment"});
        if (!launch.folder.empty()) add({"--chdir=" + launch.folder.native()});
        add({"XDG_RUNTIME_DIR=" + runtime});
        add(launch.environment);
        launch.environment = own_environment();
        launch.folder.clear();
        launch.user.reset();
    }
    if (among_his) add_scope("--user");
    add({launch.program});
    add(launch.arguments);
    launch.program = command.front();
    launch.arguments.assign(command.begin() + 1, command.end());
    return launch;
}

}  // namespace

void let_go(Handle process) {
    if (!process) return;
    try {
        std::thread([process = std::move(process)] {
            siginfo_t info;
            while (waitid(P_PIDFD, process.get(), &info, WEXITED) != 0 && errno == EINTR) {
            }
        }).detach();
    } catch (const std::system_error&) {  // no thread to be had: it stays listed until we end ourselves
    }
}

std::optional<int> exit_code_of(const Handle& process) {
    siginfo_t info{};
    if (waitid(P_PIDFD, process.get(), &info, WEXITED | WNOHANG) != 0) return 255;
    if (info.si_pid == 0) return std::nullopt;
    return info.si_code == CLD_EXITED ? info.si_status : 128 + info.si_status;
}

Result<Handle> hold_process(pid_t id) {
    Handle handle(syscall(SYS_pidfd_open, id, 0));
    if (!handle) return os_failure("process " + std::to_string(id));
    return handle;
}

Result<Process> Process::hold(std::uint32_t id) {
    auto handle = hold_process(id);
    if (!handle) return fail(handle.error());
    return Process(std::move(*handle), id);
}

Result<Path> Process::image() const {
    auto image = image_at("/proc/" + std::to_string(id_) + "/exe");
    // Only now is it certain that the number still meant this process.
    if (ended()) return os_failure("process " + std::to_string(id_), ESRCH);
    return image;
}

namespace {
std::optional<std::pair<dev_t, ino_t>> file_at(const Path& path) {
    struct stat file;
    if (stat(path.c_str(), &file) != 0) return std::nullopt;
    return std::pair(file.st_dev, file.st_ino);
}
}  // namespace

bool Process::runs(const Path& program) const {
    const auto file = file_at(program);
    return file && file == file_at("/proc/" + std::to_string(id_) + "/exe") && !ended();
}

bool Process::sees(const Path& folder) const {
    return file_at("/proc/" + std::to_string(id_) + "/root/" + folder.relative_path().string()) == file_at(folder) &&
           !ended();
}

Result<std::uint32_t> Process::user() const {
    struct stat folder;
    if (stat(("/proc/" + std::to_string(id_)).c_str(), &folder) != 0 || ended())
        return os_failure("process " + std::to_string(id_), ESRCH);
    return folder.st_uid;
}

Result<Clock::duration> Process::started() const {
    const auto stat = proc_stat(id_);
    if (ended()) return os_failure("process " + std::to_string(id_), ESRCH);
    if (!stat) return fail(stat.error());
    return std::chrono::nanoseconds(stat->started * (1'000'000'000 / sysconf(_SC_CLK_TCK)));
}

bool Process::wait(Clock::duration limit) const {
    pollfd process{handle_.get(), POLLIN, 0};
    return poll(&process, 1, std::chrono::ceil<std::chrono::milliseconds>(limit).count()) == 1;
}

Result<> Process::ask_to_end() const { return signal(SIGTERM); }
Result<> Process::kill() const { return signal(SIGKILL); }

Result<> Process::signal(int number) const {
    if (syscall(SYS_pidfd_send_signal, handle_.get(), number, nullptr, 0) != 0)
        return os_failure("process " + std::to_string(id_));
    return {};
}

std::vector<ProcessFacts> processes() {
    std::vector<ProcessFacts> all;
    for (auto& stat : all_proc_stats()) {
        if (stat.state == 'Z') continue;  // it has ended, and whoever started it hasn't looked yet
        const auto image = image_at("/proc/" + std::to_string(stat.id) + "/exe");
        all.push_back({.id = std::uint32_t(stat.id),
                       .parent = std::uint32_t(stat.parent),
                       .name = image ? image->filename().string() : std::move(stat.name),
                       .memory = stat.resident * sysconf(_SC_PAGESIZE)});
    }
    return all;
}

std::vector<std::string> own_environment(std::initializer_list<std::string_view> left_out) {
    std::vector<std::string> all;
    for (char** entry = environ; *entry; ++entry) {
        const std::string_view text = *entry;
        if (std::ranges::find(left_out, text.substr(0, text.find('='))) == left_out.end()) all.emplace_back(text);
    }
    return all;
}

std::vector<std::string> environment_of(const User& user) {
    return {"PATH=/usr/local/bin:/usr/bin:/bin", "HOME=" + user.home.string(), "USER=" + user.name,
            "LOGNAME=" + user.name, "SHELL=" + user.shell.string()};
}

void append_session(std::vector<std::string>& environment, const Session& session) {
    const auto put = [&](const std::string& name, const std::string& value) {
        std::erase_if(environment, [&](const std::string& entry) { return entry.starts_with(name + "="); });
        environment.push_back(name + "=" + value);
    };
    for (const auto& [name, value] : session.environment) put(name, value);
    put("QZ_SESSION", std::to_string(session.id));
}

void complete_streams() {
    int handle;
    do handle = open("/dev/null", O_RDWR);
    while (handle >= 0 && handle <= STDERR_FILENO);
    close(handle);
}

Error become(const Path& program, const std::vector<std::string>& arguments) {
    const Launch launch{.program = program, .arguments = arguments};
    execv(program.c_str(), Spawn(launch).arguments.data());
    return os_failure(program.string()).error();
}

Result<> Child::release() {
    const Handle gate = std::move(gate_);
    if (auto started = release_spawned(gate); !started) return os_failure(program_.string(), started.error());
    return {};
}

std::optional<int> Child::exit_code() {
    if (!exit_code_) exit_code_ = exit_code_of(handle_);
    return exit_code_;
}

Child::~Child() {
    gate_ = Handle();
    if (!exit_code_) let_go(std::move(handle_));
}

Result<Child> start(const Launch& wanted) {
    const auto launch = wanted.outlives_service ? in_own_scope(wanted) : wanted;
    const Spawn plan(launch);
    std::optional<Result<Spawned>> spawned;
    if (launch.dies_with_us) {
        std::promise<void> done;
        lasting_thread().post([&] {
            spawned = spawn(plan);
            done.set_value();
        });
        done.get_future().wait();
    } else {
        spawned = spawn(plan);
    }
    if (!*spawned) return fail(spawned->error());
    auto handle = hold_process((*spawned)->id);
    if (!handle) return fail(handle.error());
    Child child(std::move(*handle), (*spawned)->id, std::move((*spawned)->gate), launch.program);
    if (!launch.held)
        if (auto running = child.release(); !running) return fail(running.error());
    return child;
}

}  // namespace qz::platform
