// One file of a user handed out to many PCs. Each gets it in a session of its own that is good for nothing else. Four
// of these are open at a time, and carry the file each at its own pace. A PC that can't be reached is called again.
#pragma once
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "link/path.h"
#include "transfer/older/send.h"

namespace qz::host {

struct HandOutState {
    static constexpr std::size_t at_once = 4;

    struct Target {
        std::uint32_t user;  // whose file it gets
        std::string number;
        std::string session;
        link::PathFollower path;
        std::optional<SecretText> password;  // if the PC wants one
        enum class Door { closed, wants_code, judges_code, open } door = Door::closed;
        Instant asked = Clock::now();    // since when the PC owes an answer
        bool announced = false;          // through the server, what this session is for
        std::optional<Instant> knocked;  // when it last heard that over its path
        std::optional<transfer::OlderSend> file;
        std::string failure;
        bool missed = false;  // it can't be reached, or no longer
    };
    struct Missed {
        std::string number;
        Instant first;                     // call
        std::string reason = {};           // of the last one
        std::optional<Instant> next = {};  // unless it is being called
    };

    std::uint32_t user;               // whose it is
    std::deque<std::string> waiting;  // numbers of PCs; the first one may be being called
    SecretText password;              // of all of them; may be empty
    transfer::Worker worker = transfer::own_threads(at_once);
    transfer::Pending<Result<transfer::Source>> opening;
    transfer::Source file;
    std::uint32_t id;       // of the file
    bool dialling = false;  // the control server is asked for a session
    std::vector<std::unique_ptr<Target>> targets;
    std::vector<Missed> missed;
    Instant connected = Clock::now();  // to the server, when last looked
};

using HandOuts = std::map<std::uint32_t, HandOutState>;  // one of each user
HandOutState::Target* find_target(const HandOuts& runs, std::string_view session);

}  // namespace qz::host
