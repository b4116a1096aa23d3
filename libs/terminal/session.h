// The remote terminal on the supported PC: the peer runs one command line at a time, after the person at this PC has
// allowed it, and gets its output and exit code.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/clock.h"
#include "platform/window_identity.h"
#include "proto/terminal.h"

namespace qz::terminal {

using proto::terminal::Message;
using Id = proto::terminal::Id;
using Messages = std::vector<Message>;  // for the peer

// A running command; it ends with this, and everything that it started too. Neither function waits.
class Command {
public:
    virtual ~Command() = default;
    virtual Result<Bytes> read(std::size_t most) = 0;  // output and errors as they come; empty: none now
    virtual Result<std::optional<int>> exit_code() = 0;
};

// Starts a command for the person who allowed it, if that person still sits there (command.h).
using Start =
    std::function<Result<std::unique_ptr<Command>>(const proto::terminal::Run&, const platform::WindowIdentity&)>;

// The terminal of one session with a peer. What it answers goes to that peer.
class Session {
public:
    explicit Session(Start start) : start_(std::move(start)) {}

    // Open, Run and Cancel; other messages are no business of this side.
    Messages receive(const Message& message, Instant now = Clock::now());

    // Whether this is the terminal that the peer opened.
    bool is(const Id& id) const { return id_ == id; }

    // What the person at this PC is asked now, if anything.
    std::optional<Id> question(Instant now = Clock::now()) const {
        return open_until_ && now < *open_until_ ? id_ : std::nullopt;
    }

    // Whether the peer may run commands.
    bool allowed(Instant now = Clock::now()) const { return consent_ && now < consent_->until; }

    // The person at this PC allows commands, which the first Open asked for; nothing when that was too long ago.
    Messages consent(const Id& id, platform::WindowIdentity who, Instant now = Clock::now());
    // The person refuses commands, or takes the permission back. It can't be given again.
    Messages revoke();

    // Ends what took too long and passes output on, as many pieces as the road takes now; the rest waits here, however
    // long that is. The end of a command is told only once there is room again after its output. For a clock of some
    // 40 ms.
    Messages tick(std::size_t room, Instant now = Clock::now());

private:
    enum Status : std::uint8_t {
        ended,
        cancelled,
        timed_out,
        output_limit,
        not_allowed,
        revoked,
        rejected,
        failed,
        busy
    };
    struct Consent {
        platform::WindowIdentity who;
        Instant until;
    };
    struct Active {
        std::unique_ptr<Command> command;
        std::uint64_t run;
        Instant deadline;
        std::uint64_t budget;  // bytes of output still allowed
        std::uint32_t piece = 0;
        Bytes output = {};  // that still has to go
        std::optional<proto::terminal::Status> end = {};
    };

    Status run(const proto::terminal::Run& message, Instant now);
    void read_output(Instant now);
    void pass_output(Messages& answers, std::size_t room);
    void finish(Messages& answers, Status status);

    Start start_;
    std::optional<Id> id_;
    std::optional<Instant> open_until_;
    std::optional<Consent> consent_;
    std::uint64_t highest_run_ = 0;
    std::optional<std::uint64_t> cancelled_early_;  // the request has overtaken its command
    std::optional<Active> active_;
};

}  // namespace qz::terminal
