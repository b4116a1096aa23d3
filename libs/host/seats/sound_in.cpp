#include "host/seats/sound_in.h"

namespace qz::host {
namespace {

constexpr auto patience = 120ms;     // with a missing packet
constexpr std::uint64_t late = 100;  // packets; one that is further behind begins a new count

}  // namespace

void SoundIn::put(std::uint64_t counter, Bytes packet) {
    if (counter + late < next_) *this = {};
    if (counter < next_)
        repeats_ = true;
    else
        waiting_.insert_or_assign(counter, Packet{std::move(packet), Clock::now()});
}

std::vector<Bytes> SoundIn::take() {
    std::vector<Bytes> sounds;
    while (!waiting_.empty()) {
        auto& [counter, packet] = *waiting_.begin();
        const bool missed = in_row_ && counter != next_;
        if (missed && repeats_ && elapsed(packet.came) < patience) break;
        if (missed) repeats_ = false;
        in_row_ = counter == next_;
        next_ = counter + 1;
        sounds.push_back(std::move(packet.sound));
        waiting_.erase(waiting_.begin());
    }
    return sounds;
}

}  // namespace qz::host
