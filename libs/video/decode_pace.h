// How often a viewer wants pictures whose PC decodes them more slowly than they come.
#pragma once
#include <cstddef>
#include <cstdint>

#include "base/clock.h"

namespace qz::picture {

class DecodePace {
public:
    // Of the next picture: how long it has waited, and how many wait behind it.
    void waited(Clock::duration time, std::size_t behind);
    void took(Clock::duration time) { usual_ += (time - usual_) / 2; }  // decoding it
    std::uint32_t picture_ms() const { return picture_ms_; }            // 0: as often as they come

private:
    Clock::duration usual_{};
    std::uint32_t picture_ms_ = 0;
};

}  // namespace qz::picture
