// Pictures of a screen for the encoder: only when something changed, and no larger than it wants them.
#pragma once
#include <functional>
#include <optional>

#include "base/clock.h"
#include "base/recycle.h"
#include "base/result.h"
#include "display/capture.h"
#include "pixels/size.h"

namespace qz::picture {

using platform::Picture;
using platform::Rect;

inline Size size_of(const Picture& picture) { return {picture.width, picture.height}; }

// One capture loop's source, used by its thread. It follows what the display reports as changed. Where that fails, or
// where the display stops reporting while the screen does change, it reads whole pictures and compares them.
class ScreenSource {
public:
    // The largest picture that the encoder wants of a screen with so many pixels.
    using Largest = std::function<Size(Size)>;

    // A new picture. Nothing when neither the screen nor its wanted size did change. A last odd row or column of it is
    // left out.
    Result<std::optional<Picture>> next(const Rect& screen, const Largest& largest);

    // Whether the display reports changes, so that a look at a still screen costs nothing.
    bool follows() const { return watch_ && !asleep_; }
    // Waits until a new picture may be there or the bell rings, at most so long.
    void wait(Clock::duration limit, const platform::Bell& bell) const;

private:
    Result<std::optional<Picture>> follow(const Rect& area);
    std::optional<Picture> probe(const Rect& area);
    Result<std::optional<Picture>> scaled(Picture picture, Size largest);

    std::unique_ptr<platform::ScreenWatch> watch_;
    Rect area_;     // of the watch
    Picture last_;  // the latest that the watch gave
    Size largest_;  // that was wanted for it
    Instant last_frame_, last_probe_, retry_at_;
    bool asleep_ = false;  // the display stopped reporting
    std::optional<std::uint64_t> last_hash_;
    Recycler buffers_;
};

}  // namespace qz::picture
