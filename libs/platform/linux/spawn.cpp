#include "platform/linux/spawn.h"

#include <errno.h>
#include <fcntl.h>
#include <linux/close_range.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "platform/errors.h"

namespace qz::platform {
namespace {

std::vector<char*> pointers(std::vector<char*> to, const std::vector<std::string>& texts) {
    for (const auto& text : texts) to.push_back(const_cast<char*>(text.c_str()));
    to.push_back(nullptr);
    return to;
}

// Leaves the new process its three streams and the gate as 3, and nothing else of ours.
bool take_handles(const Launch& launch, int gate) {
    const int nothing = open("/dev/null", O_RDWR | O_CLOEXEC);
    const auto aside = [](int handle) { return fcntl(handle, F_DUPFD_CLOEXEC, 10); };
    const int input = aside(launch.input >= 0 ? launch.input : nothing);
    const int output = aside(launch.output >= 0 ? launch.output : nothing);
    gate = aside(gate);
    return dup2(input, 0) == 0 && dup2(output, 1) == 1 && dup2(output, 2) == 2 && dup3(gate, 3, O_CLOEXEC) == 3 &&
           syscall(SYS_close_range, 4, ~0u, 0) == 0;
}

bool become(const User& user) {
    return syscall(SYS_setgroups, user.groups.size(), user.groups.data()) == 0 &&
           syscall(SYS_setresgid, user.group, user.group, user.group) == 0 &&
           syscall(SYS_setresuid, user.id, user.id, user.id) == 0;
}

// Comes back only when something fails.
void run(const Spawn& plan, pid_t parent) {
    const auto& launch = plan.launch;
    setsid();
    if (launch.user && launch.user->id != geteuid() && !become(*launch.user)) return;
    // A change of identity forgets this.
    if (launch.dies_with_us) prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (launch.dies_with_us && getppid() != parent) _exit(0);
    if (!launch.folder.empty() && chdir(launch.folder.c_str()) != 0) return;

    for (int number = 1; number < NSIG; ++number) signal(number, SIG_DFL);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);

    char released;
    if (read(3, &released, 1) != 1) _exit(0);
    execve(launch.program.c_str(), plan.arguments.data(), plan.environment.data());
}

}  // namespace

Spawn::Spawn(const Launch& launch)
    : launch(launch),
      arguments(pointers({const_cast<char*>(launch.program.c_str())}, launch.arguments)),
      environment(pointers({}, launch.environment)) {}

Result<Spawned> spawn(const Spawn& plan) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return os_failure("socketpair");
    Handle ours(ends[0]), theirs(ends[1]);
    const pid_t parent = getpid(), id = fork();
    if (id < 0) return os_failure("fork");
    if (id == 0) {
        int gate = theirs.get();
        if (take_handles(plan.launch, gate)) {
            gate = 3;
            run(plan, parent);
        }
        const int error = errno;
        (void)!write(gate, &error, sizeof error);
        _exit(127);
    }
    return Spawned{id, std::move(ours)};
}

std::expected<void, int> release_spawned(const Handle& gate) {
    int error = 0;
    // The gate closes by itself when the program takes over.
    if (send(gate.get(), "", 1, MSG_NOSIGNAL) != 1 && errno != EPIPE) return std::unexpected(errno);
    if (recv(gate.get(), &error, sizeof error, MSG_WAITALL) == sizeof error) return std::unexpected(error);
    return {};
}

}  // namespace qz::platform
