// The thread that turns a feed's pictures into frames for the sender: the newest picture when the next frame is due, at
// once when it shows the effect of input, and the last one again when nothing moves.
#pragma once
#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "desk/feed_parts.h"
#include "desk/picture_stream.h"
#include "display/capture.h"

namespace qz::desk {

struct CapturedPicture {
    platform::Picture picture;
    Instant start;         // of its capture
    Clock::duration took;  // capturing and scaling
    bool urgent = false;   // may show what the input did
};

class Encoding {
public:
    explicit Encoding(FeedParts& parts);

    // When a new picture is of use; nothing while the last one, or its frame, still waits.
    std::optional<Instant> wants_picture() const;
    void give(CapturedPicture picture);
    void still();  // the last picture still shows the screen as it is, and may be sent again
    void request_key_frame(bool newcomer);
    void rest();  // nobody watches: forgets everything

private:
    void tell(auto change);
    void run(const std::stop_token& stop);
    void encode(std::optional<CapturedPicture> fresh, FrameAdmission<std::shared_ptr<const Bytes>>::Reservation place);

    FeedParts& parts_;
    mutable std::mutex lock_;
    std::condition_variable_any changed_;
    std::optional<CapturedPicture> waiting_;
    bool still_ = false, key_wanted_ = false, newcomer_ = false, rest_ = false;
    bool news_ = false;  // something of the above changed
    Instant due_;
    // The thread's own:
    PictureStream stream_;
    std::string last_error_;
    std::jthread thread_;
};

}  // namespace qz::desk
