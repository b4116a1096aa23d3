// Other processes: held by a handle of the system, so that none is mistaken for a later one with the same number,
// and started as the user, in the session and with the environment that the caller chooses.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "platform/as_user.h"
#include "platform/files.h"
#include "platform/places.h"
#include "platform/sessions.h"

namespace qz::platform {

class Process {
public:
    static Result<Process> hold(std::uint32_t id);  // `gone` when there is none

    std::uint32_t id() const { return id_; }
    Result<Path> image() const;               // its program file, under the old name when that was replaced
    bool runs(const Path& program) const;     // the very file that lies there now
    bool sees(const Path& folder) const;      // the one that lies there for us, not a container's own
    Result<std::uint32_t> user() const;       // whose it is
    Result<Clock::duration> started() const;  // after the start of the PC
    bool ended() const { return wait({}); }
    bool wait(Clock::duration limit) const;  // blocks; false when it still runs
    Result<> ask_to_end() const;
    Result<> kill() const;
    int handle() const { return handle_.get(); }  // readable once it has ended

protected:
    Process(Handle handle, std::uint32_t id) : handle_(std::move(handle)), id_(id) {}
    Handle handle_;
    std::uint32_t id_;

private:
    Result<> signal(int number) const;
};

struct ProcessFacts {
    std::uint32_t id, parent;
    std::string name;      // file name of its program
    std::uint64_t memory;  // bytes
};
std::vector<ProcessFacts> processes();  // in the order of their numbers

struct Launch {
    Path program;
    std::vector<std::string> arguments;
    std::vector<std::string> environment;  // "NAME=value": these and no others
    std::optional<User> user;              // nothing: as this process
    Path folder;                           // empty: this process's own
    int input = -1, output = -1;           // handles; -1: nothing comes and goes. Errors go where the output goes.
    bool held = false;                     // starts to run with Child::release
    bool dies_with_us = false;             // killed when this process ends, however it ends
    bool outlives_service = false;         // runs on when the service ends that this process belongs to
};

// For the environment of a program that works on large pictures: their memory comes in large pages, also where the
// system gives these on request only. Without, an encoder takes ten times as long to start.
inline constexpr const char* large_pages = "GLIBC_TUNABLES=glibc.malloc.hugetlb=1";
// This process's environment, for Launch; `left_out`: what the caller sets himself.
std::vector<std::string> own_environment(std::initializer_list<std::string_view> left_out = {});
// What the programs of a user start with, and nothing of ours.
std::vector<std::string> environment_of(const User& user);
// What a program of `session` needs besides, own_session included.
void append_session(std::vector<std::string>& environment, const Session& session);

// A process that we started. It runs on when this goes; one that was never released is ended.
class Child : public Process {
public:
    Result<> release();
    // Nothing while it runs; 128 + signal when one ended it.
    std::optional<int> exit_code();

    Child(Child&&) = default;
    Child& operator=(Child&&) = default;
    ~Child();

private:
    friend Result<Child> start(const Launch&);
    Child(Handle handle, std::uint32_t id, Handle gate, Path program)
        : Process(std::move(handle), id), gate_(std::move(gate)), program_(std::move(program)) {}
    Handle gate_;  // the held process waits at its other end
    Path program_;
    std::optional<int> exit_code_;
};

// Fails when the program can't be run; a held one says so at its release.
Result<Child> start(const Launch& launch);

// Gives this process the standard streams that it was started without. Its next file would take the place of one, and
// get all that is said there. Called before any file is opened.
void complete_streams();

// This process goes on as another program, with its environment. Comes back only when that can't be run.
Error become(const Path& program, const std::vector<std::string>& arguments = {});

struct JobLimits {
    unsigned processes;
    std::uint64_t memory;  // bytes, all together
};

// A command and everything that it starts, however far it detaches itself. All of it is killed when this goes, when
// this process ends, and when it passes a limit.
class Job {
public:
    // Output and errors, as they come; nothing when there is none now. Never blocks.
    Result<Bytes> read(std::size_t most);
    // How the command itself ended; nothing while it runs. Never blocks.
    Result<std::optional<int>> exit_code();

    Job(Job&&) = default;
    Job& operator=(Job&&) = default;
    ~Job();

private:
    friend Result<Job> start_job(Launch, JobLimits);
    Job() = default;
    Handle supervisor_, link_, output_;
    std::optional<int> exit_code_;
};

// Gives the command an output of its own.
Result<Job> start_job(Launch launch, JobLimits limits);

}  // namespace qz::platform
