// One file handed out to many PCs. Each gets it in a session of its own that is good for nothing else; four of these
// are open at a time, and one after the other carries the file.
#pragma once
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "link/path.h"
#include "transfer/older/send.h"

namespace qz::host {

struct HandOutState {
    struct Target {
        std::string label;  // the PC's number as people read it
        std::string session;
        link::PathFollower path;
        std::optional<SecretText> password;  // if the PC wants one
        enum class Door { closed, wants_code, judges_code, open } door = Door::closed;
        Instant asked = Clock::now();    // since when the PC owes an answer
        std::optional<Instant> knocked;  // when it last heard what this session is for
        std::optional<transfer::OlderSend> file;
        std::string failure;
    };

    std::uint32_t user;               // whose it is
    std::deque<std::string> waiting;  // numbers of PCs
    SecretText password;              // of all of them; may be empty
    transfer::Source file;
    std::uint32_t id;       // of the file
    bool dialling = false;  // the control server is asked for a session
    std::vector<std::unique_ptr<Target>> targets;

    Target* find(std::string_view session) const;
};

}  // namespace qz::host
