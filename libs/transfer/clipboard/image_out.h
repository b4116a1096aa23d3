// Sends one image to one peer. A peer that says what has come gets what it lacks; an older one gets everything several
// times over a road that loses some.
#pragma once
#include <functional>
#include <memory>

#include "proto/clipboard.h"
#include "transfer/clipboard/pieces_out.h"

namespace qz::clip {

class ImageOut {
public:
    // 1 byte to 16 MiB.
    ImageOut(std::uint32_t id, std::shared_ptr<const Bytes> image);

    struct Road {
        std::size_t room;  // messages that it takes now
        double loss;       // share of the messages that get lost; 0 where none ever does
        Instant heard;     // the peer's last sign of life
        std::function<bool(ByteView)> send, send_surely;
    };
    enum class State { going, done, failed };
    State step(const Road& road);
    void take(const proto::ImageHeld& answer);
    // So long the peer could not be reached: that time does not count, and what it said nothing about is lost.
    void excuse(Clock::duration away) {
        moved_ += away;
        if (!answered_) next_ = 0;
    }

private:
    void send_unheard(const Road& road, std::size_t room, std::size_t end);

    std::uint32_t id_;
    std::shared_ptr<const Bytes> image_;
    std::size_t count_;
    PiecesOut pieces_;
    bool answered_ = false;
    std::size_t next_ = 0;  // over all rounds, until there is an answer
    Instant sent_, moved_;
};

}  // namespace qz::clip
