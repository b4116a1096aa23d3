// The person at this PC, while others work on it.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"

namespace qz::host {

struct PersonHere {
    bool input_off = false;      // her own mouse and keyboard, as everybody was told
    bool taken_back = false;     // she has just taken them back from whoever had switched them off
    Instant hands_rest_until{};  // those of all specialists, also of who comes in later
    bool dark = false;           // her screens shall be black
    bool unseen = false;         // nobody can see them, as she was told

    struct MissingWindow {
        std::uint64_t logon;  // whose
        Instant since, opened{};
    };
    std::optional<MissingWindow> no_window;  // while somebody works or asks here, and she can't see it
    bool served = false;                     // somebody from elsewhere works here, or did half a second ago
    std::vector<std::string> live;           // sessions here, as the programs know them
    Instant live_since;                      // there has been one all the time
    std::vector<std::uint64_t> recorders;    // seats whose specialists record what they see

    // When a specialist whom she let in last moved the pointer here, or pressed or let go of something.
    std::optional<Instant> guest_acted;
    // When anybody from elsewhere last did, also who came in by password; moving the pointer doesn't count.
    std::optional<Instant> peer_pressed;
};

}  // namespace qz::host
