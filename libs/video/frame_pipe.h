// From a received video frame to a picture for the programs that watch: one pipe for each seat that shows a peer's
// screen. A thread of its own decodes; the caller never waits for it. When it falls behind, what waits is thrown
// away and it goes on at the next key frame.
#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "video/moved_areas.h"
#include "video/picture.h"

namespace qz::picture {

struct ShownPicture {
    Size size;
    SharedBytes nv12;  // null when nobody wanted it, or when the picture came with full chroma
    SharedBytes bgra;  // null when nobody wanted it
    // After moves: all that differs from the picture published before. `bgra` shows it too, for who has not taken that
    // one. Empty: show `bgra`.
    std::vector<Patch> patches;
    Rows changed = all_rows;  // since the picture published before
};

// All are called on the decode thread and must not wait for the thread that owns the pipe.
struct Watchers {
    std::function<Wanted()> wanted;  // the formats that anybody wants now
    std::function<void(const ShownPicture&)> publish;
    std::function<void(NoPicture why)> not_shown;
};

class FramePipe {
public:
    explicit FramePipe(Watchers watchers);
    FramePipe(FramePipe&&) noexcept;
    FramePipe& operator=(FramePipe&&) noexcept;
    ~FramePipe();  // waits for no picture

    // Starts what decodes, so that the first frame needn't wait for it.
    bool prepare();  // false when the system gives no thread; the next frame tries again

    // Both answer true when the peer should be asked for a key frame.
    bool show(proto::VideoFrame frame);
    bool show_moves(MovedAreas areas);

    // That a picture takes this PC, when they come faster; 0: it keeps up.
    std::uint32_t picture_ms() const;

    // Throws away what waits. Nothing received before is published after this returns.
    void fence();

private:
    Watchers watchers_;
    std::unique_ptr<class DecodeWorker> worker_;
};

}  // namespace qz::picture
