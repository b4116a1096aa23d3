// What the service asks of a clipboard helper, and the answers.
#pragma once
#include "proto/pack.h"
#include "transfer/clipboard/formats.h"

namespace qz::clip::helper {

inline constexpr std::size_t longest = 40 << 20;  // bytes of a message

struct Change {};
struct GetText {};
struct GetFiles {};
struct GetImage {};
struct Put {
    std::shared_ptr<const Value> value;
    std::uint32_t change;
    std::uint64_t cancel, deadline;  // for SharedGrant
};
using Request = std::variant<Change, GetText, GetFiles, GetImage, Put>;

struct ChangeIs {
    std::uint32_t number;
};
struct TextIs {
    std::optional<Text> text;
};
struct FilesAre {
    std::optional<Files> files;
};
struct ImageIs {
    std::optional<Image> image;
};
struct PutDone {
    Applied outcome;
};
using Reply = std::variant<ChangeIs, TextIs, FilesAre, ImageIs, PutDone>;

}  // namespace qz::clip::helper
