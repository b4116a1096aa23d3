// What can be copied: a text, a list of files or an image.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/bytes.h"

namespace qz::clip {

struct Text {
    std::string text;
    bool secret = false;  // a password: who keeps copies leaves it out
};
struct Files {
    std::vector<std::string> paths;
    std::uint64_t state = 0;  // as found here: the same for the same files in any order, until one is changed
    bool folders = false;     // there were some, too, which can't travel
};
struct Image {
    Bytes dib;  // dib.h
};
using Value = std::variant<Text, Files, Image>;

// What one look at the clipboard found, if it can travel. Of a copy in several forms it is the one that says most:
// cells of a table come with a picture of themselves, which nobody misses.
struct Snapshot {
    std::optional<Value> content;
};

}  // namespace qz::clip
