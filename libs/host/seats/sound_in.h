// The peer's sound in its order: a packet that got lost on a direct road comes once more, behind later ones.
#pragma once
#include <cstdint>
#include <map>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"

namespace qz::host {

class SoundIn {
public:
    // `counter` grows by one with each packet.
    void put(std::uint64_t counter, Bytes packet);
    // What is to be played now.
    std::vector<Bytes> take();

private:
    struct Packet {
        Bytes sound;
        Instant came;
    };
    std::map<std::uint64_t, Packet> waiting_;
    std::uint64_t next_ = 0;
    bool in_row_ = false;  // older peers count other messages too, so that nothing can be missed
    bool repeats_ = true;  // what got lost; older peers don't, and waiting for it would only break the sound off
};

}  // namespace qz::host
