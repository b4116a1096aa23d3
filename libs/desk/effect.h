// Which picture shows the effect of what the specialist just did? After input, pictures are taken quickly; the first
// that shows something is sent at once, and what merely moved elsewhere waits.
#pragma once
#include <optional>
#include <span>

#include "base/clock.h"
#include "display/capture.h"
#include "proto/input.h"

namespace qz::desk {

class Effect {
public:
    // `before` shows `screen` as it was until now, if there is such a picture.
    void expect(std::span<const proto::InputEvent> events, const platform::Rect& screen,
                const platform::Picture& before);

    bool expected() const { return until_ && Clock::now() < *until_; }
    // Whether this picture, or these changed parts of it, show the effect; then it is no longer expected.
    bool shown(const platform::Picture& now, std::span<const platform::Rect> changed);

    Clock::duration look_for() const;  // how long one look may wait for a change

private:
    std::optional<Instant> until_;
    std::optional<platform::Rect> around_click_;  // nothing: any change will do
    std::optional<int> brightness_;               // there, before
};

}  // namespace qz::desk
