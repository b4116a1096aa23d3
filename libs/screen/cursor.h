// Tells the viewers where the pointer is and what it looks like, apart from the video: so it stays sharp and quick.
#pragma once
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "display/cursor.h"
#include "display/display.h"

namespace qz::cursor {

// What one feed has told its viewers; used by the thread that captures.
class Teller {
public:
    // Encoded messages for what is new since the last call: the shape in pieces, or the place alone. None when the
    // pointer stands still.
    std::vector<Bytes> packets(const platform::Rect& screen);
    // A viewer joined who knows nothing yet.
    void start_over() { told_.reset(); }
    void rest();  // nobody watches

private:
    struct Told {
        std::uint16_t x, y;
        std::uint32_t shape;
    };
    std::optional<platform::CursorWatch> watch_;
    std::optional<Told> told_;
    Instant shape_told_, shape_before_;  // the last two
};

}  // namespace qz::cursor
