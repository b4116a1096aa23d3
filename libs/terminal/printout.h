// The specialist's side of the remote terminal: what a command prints, in its order and with a word where some of it is
// missing. An older PC sends each piece once, and a direct road loses some.
#pragma once
#include <map>
#include <optional>

#include "terminal/session.h"

namespace qz::terminal {

class Printout {
public:
    // What is to be told now of this message of the other PC.
    Messages receive(Message message, Instant now = Clock::now());
    // What is to be told now because the piece that it waited for doesn't come. A closed road may still hold that. For
    // a clock of some 40 ms.
    Messages tick(bool road_is_open, Instant now = Clock::now());

private:
    void tell(Messages& told);
    void skip_missing(Messages& told);

    std::uint64_t run_ = 0;
    std::uint32_t next_ = 0;
    std::map<std::uint32_t, Message> early_;  // came before the piece that is missing
    std::optional<Message> end_;              // of the command, which has to wait for them
    Instant since_{};
};

}  // namespace qz::terminal
