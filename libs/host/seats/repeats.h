// What others can bring about as often as they like: it is said at once, and then once a minute with the count.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"

namespace qz::host {

class Repeats {
public:
    // What is to be said now, of this kind; nothing when it only counts, as after the first ones of a minute.
    std::optional<std::string> say(std::string_view kind, std::string_view text, unsigned first = 1);
    // What was only counted, once its minute is over; `all` at the end.
    std::vector<std::string> due(bool all = false);

private:
    struct Kind {
        Instant said;
        unsigned told = 1, more = 0;
        std::string last;
    };
    std::map<std::string, Kind, std::less<>> kinds_;
};

}  // namespace qz::host
