// Answers to the questions that a program may ask without opening a session: one frame, then the end.
#pragma once
#include "proto/address_book.h"
#include "proto/compact.h"

namespace qz {

namespace update_retry {

struct Reply {
    std::uint8_t component;  // 1 the Client program, 2 the Admin program, 0 in a refusal
    std::string text;        // as asked
    bool allowed;
};

}  // namespace update_retry

namespace book_metadata {

struct Unavailable {};  // the control server did not answer
struct Failed {};       // it refused, or the service refused the caller

using Reply = std::variant<std::vector<proto::AddressRow3>, Unavailable, Failed>;
using PresenceReply = std::variant<std::vector<proto::PresenceRow>, Unavailable, Failed>;

}  // namespace book_metadata

}  // namespace qz
