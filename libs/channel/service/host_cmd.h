// What a local program asks of the host: its command, and where that came from.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "channel/commands.h"
#include "channel/frame_stream.h"
#include "channel/service/program.h"

namespace qz {

// One attempt of an Admin program to reach a PC. Its connect step and its cancel share it; only one with a number can
// be cancelled.
struct LocalAttempt {
    std::uint64_t number;
    std::uint32_t user = platform::own_user();  // whose program it is
    std::string session = {};                   // once there is one
    bool cancelled = false;
    std::function<void()> on_cancel = {};  // set while somebody waits for a server

    void cancel() {
        cancelled = true;
        if (on_cancel) on_cancel();
    }
};

struct HostCmd {
    std::shared_ptr<ClientCommand> command;
    Role role;

    // The program, to answer it alone: program->send(event). With command::Hello it is new: the host sends it the
    // present state and then adds it to its list.
    std::shared_ptr<Program> program;
    std::uint32_t user() const { return program->user; }

    // The session that an Admin program follows: the command is about that one and no other.
    std::optional<std::string> scope;

    std::shared_ptr<LocalAttempt> attempt;  // of ConnectAttempt and CancelAttempt
    std::shared_ptr<LocalAttempt> new_attempt() const {
        return attempt ? attempt : std::make_shared<LocalAttempt>(0, program->user);
    }

    // Questions of a program that opens no session (replies.h) are answered here, within 5 s.
    std::optional<Inbox<Result<Bytes>>> question;
    template <class Reply>
    void answer(const Reply& reply) const {
        question->push(pack_frame(reply));
    }
};

}  // namespace qz
