// One file handed out to many PCs. Each gets it in a session of its own that is good for nothing else. Four of these
// are open at a time, and carry the file each at its own pace.
#pragma once
#include <deque>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "link/path.h"
#include "transfer/older/send.h"

namespace qz::host {

struct HandOutState {
    struct Target {
        std::string number;
        std::string session;
        unsigned link;  // to the server, over which it was called
        link::PathFollower path;
        std::optional<SecretText> password;  // if the PC wants one
        enum class Door { closed, wants_code, judges_code, open } door = Door::closed;
        Instant asked = Clock::now();    // since when the PC owes an answer
        bool announced = false;          // through the server, what this session is for
        std::optional<Instant> knocked;  // when it last heard that over its path
        std::optional<transfer::OlderSend> file;
        std::string failure;
    };

    std::uint32_t user;               // whose it is
    std::deque<std::string> waiting;  // numbers of PCs
    std::set<std::string> again;      // those that are called a second time: the server was away
    SecretText password;              // of all of them; may be empty
    transfer::Source file;
    std::uint32_t id;       // of the file
    bool dialling = false;  // the control server is asked for a session
    std::vector<std::unique_ptr<Target>> targets;

    Target* find(std::string_view session) const;
};

}  // namespace qz::host
