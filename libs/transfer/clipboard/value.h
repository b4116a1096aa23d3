// What can be copied: a text, a list of files or an image.
#pragma once
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/bytes.h"

namespace qz::clip {

struct Text {
    std::string text;
};
struct Files {
    std::vector<std::string> paths;
};
struct Image {
    Bytes dib;  // dib.h
};
using Value = std::variant<Text, Files, Image>;

// What one look at the clipboard found: a copy may come in several forms.
struct Snapshot {
    std::optional<std::string> text;
    std::optional<std::vector<std::string>> files;
    std::optional<Bytes> image;
};

}  // namespace qz::clip
