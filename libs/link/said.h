// A message that is said only once in a session. It is kept, and sent again where roads lose messages, until the peer
// must have it.
#pragma once
#include <span>

#include "base/bytes.h"
#include "base/clock.h"
#include "proto/cipher.h"

namespace qz::link {

struct Said {
    // A piece belongs to a long row of answers.
    Said(proto::Channel channel, ByteView payload, Bytes datagram, bool piece = false);

    // How it is said again over a road that loses messages.
    struct Manner {
        std::span<const Clock::duration> pauses;  // before each copy
        Clock::duration patience;                 // later nobody expects it any more
        Clock::duration asks_after;               // of silence, for a sign from the peer
    };
    proto::Channel channel;
    std::uint16_t kind;  // what it is about
    const Manner* manner;
    Bytes datagram;
    Instant first = Clock::now(), last = first;
    std::size_t times = 0;  // how often it was sent, on this road
    bool by_relay = false;  // which loses none until it ends

    Instant due() const;  // once more, on this road
    // The peer must have it, or expects it no more.
    bool needless(Instant heard, bool last_words) const;
    // An earlier one of its channel is pointless now, and would be wrong if it came after this one.
    bool replaces(const Said& earlier) const;
    // The next pieces of its row wait until the peer was heard after it.
    bool holds_up_row(Instant heard) const;
};

}  // namespace qz::link
