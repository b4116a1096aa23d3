// The folders, the people and the programs of a PC, in namespaces: the machine that the test runs on keeps its own.
#pragma once
#include <fcntl.h>
#include <fmt/format.h>
#include <sched.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include "platform/processes.h"
#include "support/network.h"
#include "support/program.h"
#include "support/scratch.h"
#include "support/soon.h"

namespace qz::test {

class Machine {
public:
    static constexpr std::uint32_t anna = 2001, boris = 2002, greeter = 2003;

    // Only root can have one, and not on every system.
    static bool possible() {
        const ScratchDir added;
        bool made = false;
        std::thread([&] { made = leave_the_machine(added.path()) && cover("/etc", added.path()); }).join();
        return made;
    }

    // With a network the PC is in that one.
    explicit Machine(const Network* network = nullptr) : network_(network) {
        std::thread([&] {
            must(!leave_the_machine(added_));
            for (const char* folder : {"/etc", "/usr", "/opt"}) must(!cover(folder, added_));
            for (const char* folder : {"/var/lib", "/run", "/home"})
                must(mount("none", folder, "tmpfs", 0, "mode=755,size=200m"));
            std::ofstream people("/etc/passwd", std::ios::app);
            for (const auto& [name, id] : {std::pair("anna", anna), {"boris", boris}, {"greeter", greeter}}) {
                const auto home = std::string("/home/") + name;
                people << fmt::format("{0}:x:{1}:{1}::{2}:/bin/sh\n", name, id, home);
                std::filesystem::create_directory(home);
                must(chown(home.c_str(), id, id));
            }
            folders_ = platform::Handle(open("/proc/thread-self/ns/mnt", O_RDONLY | O_CLOEXEC));
        }).join();
        // All programs end with the first, which also buries those that nobody waits for.
        first_ = run({}, {"/usr/bin/unshare", "--pid", "--fork", "--kill-child", "/bin/sh", "-c",
                          "mount -t proc none /proc && sleep infinity & wait"});
        if (!soon([&] { return read("/proc/1/cmdline").contains("sleep infinity"); })) std::abort();
        programs_ = platform::Handle(
            open(fmt::format("/proc/{}/ns/pid_for_children", first_->id()).c_str(), O_RDONLY | O_CLOEXEC));
    }
    Machine(const Machine&) = delete;
    ~Machine() { end_program(*first_); }

    // Runs a program there, as root or with the rights of one of its people.
    platform::Child start(std::vector<std::string> environment, const std::string& line, std::uint32_t user = 0) const {
        return run(std::move(environment),
                   {"/usr/bin/setpriv", fmt::format("--reuid={}", user), fmt::format("--regid={}", user),
                    "--clear-groups", "--pdeathsig=KILL", "/bin/sh", "-c", "exec " + line});
    }
    // The processes of all its programs, or of those with this name; the oldest first.
    std::vector<std::uint32_t> running(std::string_view program = {}) const {
        struct stat own, other;
        fstat(programs_.get(), &own);
        std::vector<std::uint32_t> found;
        for (const auto& each : platform::processes())
            if (stat(fmt::format("/proc/{}/ns/pid", each.id).c_str(), &other) == 0 && other.st_ino == own.st_ino &&
                (program.empty() || each.name == program))
                found.push_back(each.id);
        std::ranges::sort(found, {}, [](std::uint32_t id) {  // the numbers begin anew now and then
            const auto process = platform::Process::hold(id);
            return process ? process->started().value_or(Clock::duration::max()) : Clock::duration::max();
        });
        return found;
    }
    // To all of its programs, or to the oldest of this name.
    void signal(int number, std::string_view program = {}) const {
        for (const auto id : running(program)) {
            ::kill(pid_t(id), number);
            if (!program.empty()) return;
        }
    }
    // Among its folders, on a thread of its own.
    void visit(auto work) const {
        std::thread([&] {
            must(unshare(CLONE_FS));
            must(setns(folders_.get(), CLONE_NEWNS));
            work();
        }).join();
    }
    std::string read(const std::filesystem::path& file) const {
        std::string text;
        visit([&] { text = read_text(file); });
        return text;
    }
    std::string log() const { return read("/var/lib/Q-Zandrel/logs/q-service.log"); }
    // Its files that no other machine has.
    std::set<std::string> added() const {
        std::set<std::string> files;
        visit([&] {
            const auto look = [&](const std::filesystem::path& at, const std::filesystem::path& folder) {
                for (const auto& entry : std::filesystem::recursive_directory_iterator(at))
                    if (!entry.is_directory()) files.insert(folder / entry.path().lexically_relative(at));
            };
            for (const char* folder : {"etc", "usr", "opt"}) look(added_ / folder, "/" / std::filesystem::path(folder));
            for (const char* folder : {"/var/lib", "/run", "/home"}) look(folder, folder);
        });
        return files;
    }

protected:
    static void must(int done) {
        if (done) std::abort();
    }

private:
    // This thread sees folders of its own from now on. What is written into those that it covers lies in `added`.
    static bool leave_the_machine(const std::filesystem::path& added) {
        return !unshare(CLONE_NEWNS) && !mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) &&
               !mount("none", added.c_str(), "tmpfs", 0, "mode=755");
    }
    static bool cover(const std::string& folder, const std::filesystem::path& added) {
        const auto above = added.native() + folder, work = above + "-work";
        std::filesystem::create_directory(above);
        std::filesystem::create_directory(work);
        return !mount("none", folder.c_str(), "overlay", 0,
                      fmt::format("lowerdir={},upperdir={},workdir={}", folder, above, work).c_str());
    }

    platform::Child run(std::vector<std::string> environment, std::vector<std::string> arguments) const {
        const auto enter = [&](const char* what, const std::string& file) {
            arguments.insert(arguments.begin(), fmt::format("--{}={}", what, file));
        };
        const auto own = [](const platform::Handle& handle) {
            return fmt::format("/proc/{}/fd/{}", getpid(), handle.get());
        };
        if (network_) enter("net", network_->file());
        if (programs_) enter("pid", own(programs_));
        enter("mount", own(folders_));
        return platform::start({.program = "/usr/bin/nsenter",
                                .arguments = std::move(arguments),
                                .environment = std::move(environment),
                                .dies_with_us = true})
            .value();
    }

    const Network* const network_;
    const ScratchDir scratch_;
    const std::filesystem::path& added_ = scratch_.path();
    platform::Handle folders_, programs_;
    std::optional<platform::Child> first_;
};

}  // namespace qz::test
