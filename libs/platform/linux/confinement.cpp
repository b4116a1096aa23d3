#include "platform/confinement.h"

#include <errno.h>
#include <fcntl.h>
#include <linux/audit.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sched.h>
#include <signal.h>
#include <stddef.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <utility>
#include <vector>

#include "platform/errors.h"

namespace qz::platform {
namespace {

constexpr std::uint32_t nobody = 65534;
constexpr std::uint32_t first_own_user = 2'100'000'000;                    // given to nobody, like those after it
constexpr rlim_t most_memory = 1ull << 30, most_mapped = 3 * most_memory;  // the latter with what is shared
constexpr rlim_t most_handles = 16, most_threads = 16, most_of_nobody = 1000;

#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
constexpr bool sanitized = true;  // the sanitizer itself needs more than a confined process may do
#else
constexpr bool sanitized = false;
#endif

// The calls that may be made. All others say that there is no such call, which the C library takes well.
class Filter {
public:
    Filter() {
        load(offsetof(seccomp_data, arch));
        add(BPF_JMP | BPF_JEQ | BPF_K, AUDIT_ARCH_X86_64, 1, 0);
        add(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS);
        load(offsetof(seccomp_data, nr));
    }
    void allow(std::uint32_t call) {
        add(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1);
        add(BPF_RET | BPF_K, SECCOMP_RET_ALLOW);
    }
    // When `argument` & `mask` is `value`: both are in its lower half.
    void allow(std::uint32_t call, int argument, std::uint32_t mask, std::uint32_t value) {
        add(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 5);
        load(offsetof(seccomp_data, args) + std::size_t(argument) * 8);
        add(BPF_ALU | BPF_AND | BPF_K, mask);
        add(BPF_JMP | BPF_JEQ | BPF_K, value, 0, 1);
        add(BPF_RET | BPF_K, SECCOMP_RET_ALLOW);
        refuse();
    }
    bool install() {
        refuse();
        const sock_fprog program{static_cast<unsigned short>(steps_.size()), steps_.data()};
        return syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, 0, &program) == 0;
    }

private:
    void add(int code, std::uint32_t value, std::uint8_t yes = 0, std::uint8_t no = 0) {
        steps_.push_back({std::uint16_t(code), yes, no, value});
    }
    void load(std::size_t offset) { add(BPF_LD | BPF_W | BPF_ABS, std::uint32_t(offset)); }
    void refuse() { add(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSYS); }

    std::vector<sock_filter> steps_;
};

bool filter_calls() {
    Filter filter;
    for (const auto call : {SYS_futex,
                            SYS_recvmsg,
                            SYS_sendto,
                            SYS_close,
                            SYS_munmap,
                            SYS_mremap,
                            SYS_brk,
                            SYS_sched_yield,
                            SYS_sched_getaffinity,
                            SYS_clock_gettime,
                            SYS_gettid,
                            SYS_getpid,
                            SYS_getrandom,
                            SYS_rt_sigaction,
                            SYS_rt_sigprocmask,
                            SYS_rt_sigreturn,
                            SYS_restart_syscall,
                            SYS_set_robust_list,
                            SYS_rseq,
                            SYS_exit,
                            SYS_exit_group})
        filter.allow(std::uint32_t(call));
    filter.allow(SYS_mmap, 2, PROT_EXEC, 0);
    filter.allow(SYS_mprotect, 2, PROT_EXEC, 0);
    // What the C library advises is even. MADV_REMOVE and MADV_PAGEOUT are not: on lent memory they hold up its reader.
    filter.allow(SYS_madvise, 2, 1, 0);
    filter.allow(SYS_clone, 0, CLONE_THREAD, CLONE_THREAD);
    return filter.install();
}

bool limit(__rlimit_resource_t what, rlim_t most) {
    const rlimit both{most, most};
    return setrlimit(what, &both) == 0;
}

bool become(std::uint32_t user, rlim_t threads) {
    return syscall(SYS_setresgid, user, user, user) == 0 && syscall(SYS_setresuid, user, user, user) == 0 &&
           limit(RLIMIT_NPROC, threads);
}

// Its new root is a folder that is empty for everybody else, and no name leads out of it.
bool become_nobody() {
    const auto parent = getppid();
    return chroot("/proc/self/fdinfo") == 0 && chdir("/") == 0 && syscall(SYS_setgroups, 0, nullptr) == 0 &&
           // Threads are counted by user: one process could use up those of all others. Some containers know few users.
           (become(first_own_user + std::uint32_t(getpid()), most_threads) || become(nobody, most_of_nobody)) &&
           // The change made it forget to end with whoever started it.
           prctl(PR_SET_PDEATHSIG, SIGKILL) == 0 && getppid() == parent;
}

}  // namespace

Result<LentMemory> LentMemory::create(std::size_t size) {
    Handle file(memfd_create("qz-lent", MFD_CLOEXEC | MFD_ALLOW_SEALING));
    // Memory that is taken away would end whoever reads it.
    if (!file || ftruncate(file.get(), off_t(size)) != 0 ||
        fcntl(file.get(), F_ADD_SEALS, F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL) != 0)
        return os_failure("memfd");
    return map(std::move(file), size, false);
}

Result<LentMemory> LentMemory::map(Handle file, std::size_t size, bool writable) {
    void* start = mmap(nullptr, size, writable ? PROT_READ | PROT_WRITE : PROT_READ, MAP_SHARED, file.get(), 0);
    if (start == MAP_FAILED) return os_failure("memfd");
    LentMemory memory;
    memory.bytes_ = {static_cast<std::uint8_t*>(start), size};
    memory.writable_ = writable;
    if (!writable) memory.file_ = std::move(file);
    return memory;
}

LentMemory& LentMemory::operator=(LentMemory&& other) noexcept {
    std::swap(file_, other.file_);
    std::swap(bytes_, other.bytes_);
    std::swap(writable_, other.writable_);
    return *this;
}

LentMemory::~LentMemory() {
    if (!bytes_.empty()) munmap(bytes_.data(), bytes_.size());
}

Result<std::pair<ConfinedLink, Handle>> ConfinedLink::create(Clock::duration patience) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return os_failure("socketpair");
    Handle ours(ends[0]), theirs(ends[1]);
    const timeval limit{patience / 1s, patience % 1s / 1us};
    constexpr int buffer = 1 << 20;  // so that a message mostly goes at once
    setsockopt(ours.get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    setsockopt(ours.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
    setsockopt(ours.get(), SOL_SOCKET, SO_SNDBUF, &buffer, sizeof buffer);
    return std::pair(ConfinedLink(std::move(ours)), std::move(theirs));
}

bool ConfinedLink::send(ByteView bytes, LentMemory* lend) {
    if (lend && lend->file_) {
        iovec first{const_cast<std::uint8_t*>(bytes.data()), 1};
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))]{};
        msghdr message{.msg_iov = &first, .msg_iovlen = 1, .msg_control = control, .msg_controllen = sizeof control};
        auto* head = CMSG_FIRSTHDR(&message);
        *head = {.cmsg_len = CMSG_LEN(sizeof(int)), .cmsg_level = SOL_SOCKET, .cmsg_type = SCM_RIGHTS};
        const int file = lend->file_.get();
        std::memcpy(CMSG_DATA(head), &file, sizeof file);
        if (sendmsg(end_.get(), &message, MSG_NOSIGNAL) != 1) return false;
        lend->file_ = Handle();
        bytes = bytes.subspan(1);
    }
    while (!bytes.empty()) {
        const auto sent = ::send(end_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR) continue;
        if (sent <= 0) return false;
        bytes = bytes.subspan(std::size_t(sent));
    }
    return true;
}

bool ConfinedLink::receive(std::span<std::uint8_t> bytes) {
    while (!bytes.empty()) {
        iovec part{bytes.data(), bytes.size()};
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))];
        msghdr message{.msg_iov = &part, .msg_iovlen = 1, .msg_control = control, .msg_controllen = sizeof control};
        const auto received = recvmsg(end_.get(), &message, MSG_CMSG_CLOEXEC);
        if (received < 0 && errno == EINTR) continue;  // as after a sleep of the PC
        if (received <= 0) return false;
        if (const auto* head = CMSG_FIRSTHDR(&message); head && head->cmsg_type == SCM_RIGHTS) {
            int file;
            std::memcpy(&file, CMSG_DATA(head), sizeof file);
            lent_ = Handle(file);
        }
        bytes = bytes.subspan(std::size_t(received));
    }
    return true;
}

std::optional<LentMemory> ConfinedLink::receive_lent(std::size_t size) {
    if (!lent_) return std::nullopt;
    auto memory = LentMemory::map(std::exchange(lent_, Handle()), size, true);
    return memory ? std::optional(std::move(*memory)) : std::nullopt;
}

void ConfinedLink::hang_up() { shutdown(end_.get(), SHUT_RDWR); }

Result<> confine_this_process() {
    if (geteuid() == 0 && !become_nobody()) return os_failure("nobody");
    if (!limit(RLIMIT_CORE, 0) || !limit(RLIMIT_NOFILE, most_handles) || prctl(PR_SET_DUMPABLE, 0) != 0 ||
        prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0)
        return os_failure("limits");
    if (!sanitized && (!limit(RLIMIT_DATA, most_memory) || !limit(RLIMIT_AS, most_mapped))) return os_failure("limits");
    if (!sanitized && !filter_calls()) return os_failure("seccomp");
    return {};
}

}  // namespace qz::platform
