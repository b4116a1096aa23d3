// The thread that does all clipboard work of the service, one command at a time. Its owner never waits for it.
#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <variant>

#include "transfer/clipboard/formats.h"
#include "transfer/clipboard/grant.h"

namespace qz::clip {

// How the thread reaches the clipboard. Calls may take seconds, and give nothing when they fail or the grant has ended.
class Access {
public:
    virtual ~Access() = default;
    virtual std::optional<std::uint32_t> change(const Grant& grant) = 0;  // as Clipboard::change
    virtual std::optional<Snapshot> read(const Grant& grant) = 0;
    virtual std::optional<Applied> apply(const Value& value, std::uint32_t change, const Grant& grant) = 0;
    virtual void rest() {}  // nothing is to do for a while
};
// In this process when it belongs to a user's session, else through a helper there.
std::unique_ptr<Access> clipboard_access();

struct Read {};
struct Apply {
    Value value;
};
using Command = std::variant<Read, Apply>;

// What a Read has found there since the last one, and what an Apply has written, as it is read there: a picture comes
// back in another form.
struct Found {
    std::optional<Value> content;
    bool copied;  // by somebody, for certain: otherwise it may have lain there all the time
};
struct NoNews {};
using Output = std::variant<std::monostate, NoNews, Found>;  // nothing when it failed

class Worker {
public:
    explicit Worker(std::unique_ptr<Access> access);

    // Only when the output of the last command was taken.
    void start(Command command, Grant grant);
    std::optional<Output> take_output();  // nothing while it works

private:
    struct Job {
        Command command;
        Grant grant;
    };
    struct Seen {
        std::uint32_t session, change;
        bool operator==(const Seen&) const = default;
    };

    void run(const std::stop_token& stop);
    Output perform(Job& job);
    Output perform(Read, const Grant& grant, std::uint32_t change);
    Output perform(const Apply& apply, const Grant& grant, std::uint32_t change);
    Found find_written(const Value& value, const Grant& grant, std::uint32_t change);  // it lies there as `change`

    // Used by the thread alone
    std::unique_ptr<Access> access_;
    std::optional<Seen> seen_;  // by the last Read that found something

    std::mutex lock_;  // of what both use
    std::condition_variable_any news_;
    std::optional<Job> job_;
    std::optional<Output> output_;

    std::jthread thread_;  // last: it ends before anything above goes
};

}  // namespace qz::clip
