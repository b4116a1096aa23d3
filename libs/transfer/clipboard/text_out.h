// Sends one long text to one peer, piece by piece, until the peer has acknowledged all of it.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "proto/clipboard.h"
#include "transfer/clipboard/pieces_out.h"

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
    // Sends what is due, at most `room` messages. `heard`: the peer's last sign of life.
    State step(std::size_t room, Instant heard, const std::function<bool(ByteView)>& send);
    void take(const proto::clip_text::Received& answer);

    const std::string& text() const { return *text_; }

private:
    std::uint32_t id_;
    std::shared_ptr<const std::string> text_;
    ByteArray<32> sha256_;
    std::size_t count_;
    PiecesOut pieces_;
    bool answered_ = false;
    int starts_ = 0;
    Instant asked_, started_;  // the first and the last of these starts
    Instant heard_;            // the peer, before the last one
};

}  // namespace qz::clip
