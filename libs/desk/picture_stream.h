// The video of one feed, made of its pictures: which of them are encoded and when, when the last one is sent again,
// when a key frame is due, and whether this PC keeps up. Used by the thread that encodes.
#pragma once
#include <memory>
#include <optional>

#include "base/recycle.h"
#include "base/result.h"
#include "display/capture.h"
#include "video/live_encoder.h"

namespace qz::desk {

class PictureStream {
public:
    void configure(picture::Settings settings);
    void request_key_frame(bool newcomer = false) {
        key_wanted_ = true;
        // Those of the other feed are higher. Not each time: some peers take a jump for a loss.
        if (newcomer) number_ = 0;
    }
    void rest();  // nobody watches: lets go of the encoder and the last picture

    bool key_wanted() const { return key_wanted_; }
    bool has_picture() const { return last_.has_value(); }
    bool unfinished() const { return unfinished_; }  // the last frame: another one has to follow at once
    // When the last picture is sent again if no other comes: it gets sharp, and viewers who joined late see it.
    Instant repeat_at() const;
    // The next frame as a chunk blob, of `fresh` or, without it, of the last picture. Null when there is no picture
    // yet. After a failure the next frame is a key frame.
    Result<std::shared_ptr<const Bytes>> encode(const std::optional<platform::Picture>& fresh, Instant captured);

    // From one frame to the next.
    std::chrono::milliseconds pace() const { return frame_interval(encoder_.settings()); }

    // How long capturing and encoding took; `fresh`: of a new picture.
    void note_turn(Clock::duration took, bool fresh = true);
    bool overloaded() const;

private:
    picture::LiveEncoder encoder_;
    std::optional<platform::Picture> last_;
    bool key_wanted_ = false, unfinished_ = false;
    Bytes encoded_;
    Recycler blobs_;
    std::uint32_t number_ = 0;     // of the next frame; 0: start anew
    std::uint8_t late_turns_ = 0;  // one bit for each of the last 8
    std::optional<Instant> last_turn_;
};

}  // namespace qz::desk
