// Sends one long text to one peer, piece by piece, until the peer has acknowledged all of it.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "base/clock.h"
#include "proto/clipboard.h"

namespace qz::clip {

class ClipText2Out {
public:
    // 1 byte to proto::clip_text::max_size.
    ClipText2Out(std::uint32_t id, std::shared_ptr<const std::string> text);

    enum class State {
        going,
        done,
        unanswered,  // the peer doesn't know this kind of transfer
    };
    // Sends what is due, at most `room` messages.
    State step(std::size_t room, const std::function<bool(ByteView)>& send);
    void take(const proto::clip_text::Received& answer);

    const std::string& text() const { return *text_; }

private:
    bool has(std::size_t piece) const;  // the peer

    std::uint32_t id_;
    std::shared_ptr<const std::string> text_;
    ByteArray<32> sha256_;
    std::vector<Instant> sent_;  // by piece
    Bytes received_;             // the peer's bitmap
    std::size_t next_ = 0;
    bool answered_ = false;
    int starts_ = 0;
    Instant started_;
};

}  // namespace qz::clip
