// The thread that does all clipboard work of the service, one command at a time. Its owner never waits for it.
#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

#include "transfer/clipboard/formats.h"
#include "transfer/clipboard/grant.h"

namespace qz::clip {

// How the thread reaches the clipboard. Calls may take seconds, and fail when the grant ends.
class Access {
public:
    virtual ~Access() = default;
    virtual std::optional<std::uint32_t> change(const Grant& grant) = 0;  // as Clipboard::change
    virtual std::optional<Snapshot> read(bool files, const Grant& grant) = 0;
    virtual std::optional<Applied> apply(const Value& value, std::uint32_t change, const Grant& grant) = 0;
    virtual void rest() = 0;  // nothing is to do for a while
};
// In this process when it belongs to a user's session, else through a helper there.
std::unique_ptr<Access> clipboard_access();

struct Read {
    std::uint64_t reader;  // each reader gets the same content once
    bool files;
};
struct Apply {
    Value value;
};
using Command = std::variant<Read, Apply>;

// The answer: what a Read found, the value that an Apply has written, or nothing (no news, or it failed).
using Output = std::variant<std::monostate, Snapshot, Value>;

class Worker {
public:
    explicit Worker(std::unique_ptr<Access> access);
    ~Worker();

    // Once the last command's output was taken.
    void start(Command command, Grant grant);
    std::optional<Output> take_output();  // nothing while it works

private:
    struct Job {
        Command command;
        Grant grant;
    };
    struct Seen {  // by the last Read that found something
        std::uint64_t reader;
        std::uint32_t session, change;
        bool operator==(const Seen&) const = default;
    };
    void run(const std::stop_token& stop);
    Output perform(Job& job);
    Output read(const Read& command, const Grant& grant, std::uint32_t change);
    Output apply(Value value, const Grant& grant, std::uint32_t change);

    std::unique_ptr<Access> access_;
    std::optional<Seen> seen_;

    std::mutex lock_;
    std::condition_variable_any news_;
    std::optional<Job> job_;
    std::optional<Output> output_;
    std::jthread thread_;
};

}  // namespace qz::clip
