// From a received video frame to a picture for the programs that watch: one pipe for each seat that shows a peer's
// screen. A thread of its own decodes; the caller never waits for it. When it falls behind, what waits is thrown
// away and it goes on at the next key frame.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "video/picture.h"

namespace qz::picture {

// A whole frame as the peer's encoder made it.
struct ReceivedFrame {
    std::uint32_t number = 0;
    Size size;
    bool key = false;
    Bytes bytes;
};

// A part of the picture that the peer saw move; nothing else changed. Fields in wire order.
struct Move {
    std::int32_t from_x = 0, from_y = 0, to_x = 0, to_y = 0, width = 0, height = 0;
};
struct MovedAreas {
    std::uint32_t base = 0;      // the frame they apply to
    std::uint16_t sequence = 0;  // 0 for the first update after that frame
    Size size;
    std::vector<Move> moves;
};
// Reads the move list of a video chunk; nothing when it is not one for a picture of this size.
std::optional<MovedAreas> read_moves(std::uint32_t base, std::uint16_t sequence, Size size, ByteView list);

struct Patch {
    std::uint16_t x = 0, y = 0, width = 0, height = 0;
    Bytes bgra;
};

struct ShownPicture {
    Size size;
    SharedBytes nv12;  // null when nobody wanted it, or when it came with full chroma
    SharedBytes bgra;  // null when nobody wanted it
    Size bgra_size;    // smaller than `size` when the picture would not fit one message to a program
    // After moves: all that differs from the picture published before, which `bgra` contains too. Only for who has
    // taken that one. Empty: show `bgra`.
    std::vector<Patch> patches;
};

// Both are called on the decode thread and must not wait for the thread that owns the pipe.
struct Watchers {
    std::function<Wanted()> wanted;  // the formats that anybody wants now
    std::function<void(const ShownPicture&)> publish;
};

class FramePipe {
public:
    explicit FramePipe(Watchers watchers);
    FramePipe(FramePipe&&) noexcept;
    FramePipe& operator=(FramePipe&&) noexcept;
    ~FramePipe();  // ends the thread, which may finish one picture first

    // Both answer true when the peer should be asked for a key frame.
    bool show(ReceivedFrame frame);
    bool show_moves(MovedAreas moves);

    // Throws away what waits. Nothing received before is published after this returns.
    void fence();

private:
    class Worker;
    Watchers watchers_;
    std::unique_ptr<Worker> worker_;
};

}  // namespace qz::picture
