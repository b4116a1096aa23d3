// A job is a process between us and the command: it adopts whatever the command leaves behind, and so can count and
// kill all of it. It keeps our identity, so that the command can't end it.
#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>

#include "platform/errors.h"
#include "platform/linux/proc.h"
#include "platform/linux/spawn.h"

namespace qz::platform {
namespace {

constexpr int output_room = 8192;  // the command waits when nobody reads
constexpr int check_every = 50;    // ms between two looks at the limits

// What the supervisor tells us: first how the start went, then how the command ended.
struct News {
    enum Kind : int { started, not_started /* errno */, ended /* exit code */ } kind;
    int value;
};

// Everything below this process that has not ended.
std::vector<ProcStat> descendants() {
    const auto all = all_proc_stats();
    std::vector<ProcStat> ours;
    std::vector<pid_t> parents{getpid()};
    while (!parents.empty()) {
        const pid_t parent = parents.back();
        parents.pop_back();
        for (const auto& each : all)
            if (each.parent == parent) {
                parents.push_back(each.id);
                if (each.state != 'Z') ours.push_back(each);
            }
    }
    return ours;
}

bool within(const JobLimits& limits) {
    const auto all = descendants();
    std::uint64_t pages = 0;
    for (const auto& each : all) pages += private_pages(each.id);
    return all.size() <= limits.processes && pages * sysconf(_SC_PAGESIZE) <= limits.memory;
}

void kill_all() {
    // Stopped first, because whoever runs can start another one before it dies. What can't be stopped is killed all
    // the same.
    for (int round = 0; round < 100; ++round) {
        bool running = false;
        for (const auto& each : descendants())
            if (each.state != 'T') running = kill(each.id, SIGSTOP) == 0 || running;
        if (!running) break;
        usleep(500);
    }
    for (const auto& each : descendants()) kill(each.id, SIGKILL);
}

[[noreturn]] void supervise(const Spawn& plan, const JobLimits& limits, int link) {
    const auto tell = [&link](News news) { (void)!send(link, &news, sizeof news, MSG_NOSIGNAL); };
    setsid();
    prctl(PR_SET_CHILD_SUBREAPER, 1);
    const auto command = spawn(plan);
    std::expected<void, int> running = std::unexpected(EAGAIN);
    if (command) {
        // The limits are looked at now and then; this one holds at any moment.
        const rlimit heap{limits.memory, limits.memory};
        prlimit(command->id, RLIMIT_DATA, &heap, nullptr);
        running = release_spawned(command->gate);
    }
    tell(running ? News{News::started, 0} : News{News::not_started, running.error()});
    if (!running) _exit(0);
    link = dup2(link, 3);
    syscall(SYS_close_range, 4, ~0u, 0);

    const auto bury = [&](int options) {
        int status;
        for (pid_t id; (id = waitpid(-1, &status, options)) > 0;)
            if (id == command->id)
                tell({News::ended, WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status)});
    };
    // The link ends with its owner, however that ends.
    pollfd owner{link, POLLIN, 0};
    while (poll(&owner, 1, check_every) == 0 && within(limits)) bury(WNOHANG);
    kill_all();
    bury(0);
    _exit(0);
}

}  // namespace

Result<Job> start_job(Launch launch, JobLimits limits) {
    int ends[2], pipe[2];
    if (pipe2(pipe, O_CLOEXEC) != 0) return os_failure("pipe");
    const Handle output(pipe[1]);
    Job job;
    job.output_ = Handle(pipe[0]);
    fcntl(pipe[0], F_SETFL, O_NONBLOCK);
    fcntl(pipe[0], F_SETPIPE_SZ, output_room);
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return os_failure("socketpair");
    job.link_ = Handle(ends[0]);
    const Handle theirs(ends[1]);

    launch.output = output.get();
    launch.dies_with_us = true;  // with its supervisor
    const Spawn plan(launch);
    const pid_t id = fork();
    if (id < 0) return os_failure("fork");
    if (id == 0) {
        // Or the end of its owner would go unnoticed.
        job.link_ = Handle();
        supervise(plan, limits, theirs.get());
    }
    auto supervisor = hold_process(id);
    if (!supervisor) return fail(supervisor.error());
    job.supervisor_ = std::move(*supervisor);

    News news;
    if (recv(job.link_.get(), &news, sizeof news, 0) != sizeof news) return os_failure(launch.program.string(), EPIPE);
    if (news.kind == News::not_started) return os_failure(launch.program.string(), news.value);
    return job;
}

Result<Bytes> Job::read(std::size_t most) {
    Bytes bytes(most);
    const auto size = ::read(output_.get(), bytes.data(), most);
    if (size < 0 && errno != EAGAIN && errno != EINTR) return os_failure("read");
    bytes.resize(std::max<ssize_t>(size, 0));
    return bytes;
}

Result<std::optional<int>> Job::exit_code() {
    News news;
    if (!exit_code_) {
        const auto size = recv(link_.get(), &news, sizeof news, MSG_DONTWAIT);
        if (size == sizeof news)
            exit_code_ = news.value;
        else if (size >= 0 || (errno != EAGAIN && errno != EINTR))
            return os_failure("job", EPIPE);
    }
    return exit_code_;
}

Job::~Job() {
    link_ = Handle();
    let_go(std::move(supervisor_));
}

}  // namespace qz::platform
