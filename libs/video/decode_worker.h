// The decode thread of a seat, and the queue that feeds it.
#pragma once
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "base/recycle.h"
#include "video/decode_pace.h"
#include "video/decode_queue.h"
#include "video/decoder_process.h"
#include "video/frame_pipe.h"

namespace qz::picture {

class DecodeWorker {
public:
    explicit DecodeWorker(const Watchers& watchers);
    ~DecodeWorker();

    bool admit(DecodeJob job);  // true: a key frame is needed
    void fence();

    // The thread found that it needs a key frame.
    bool key_wanted() const { return key_wanted_; }
    bool take_key_wanted() { return key_wanted_.exchange(false); }
    std::uint32_t picture_ms() const { return picture_ms_; }
    bool ended() const { return ended_; }  // by a fault; this one is of no more use

private:
    void warm_up();
    void run();
    void show(const proto::VideoFrame& frame, bool outdated);
    void show(const MovedAreas& areas);
    // False when the queue was flushed since the job was taken.
    bool publish(const DecodedPicture& picture, std::vector<Patch> patches, Rows changed);
    bool start_anew();  // with a key frame; false when that has happened since the job was taken
    void note(const Error& failure);
    void note_published();

    const Watchers watchers_;
    std::mutex publishing_;  // taken before mutex_
    std::mutex mutex_;       // queue_ and closed_
    std::condition_variable wake_;
    DecodeQueue queue_;
    bool closed_ = false;
    std::atomic<bool> key_wanted_ = false, ended_ = false;
    std::atomic<std::uint32_t> picture_ms_ = 0;

    // The thread's own.
    DecoderProcess decoder_;
    DecodePace pace_;
    Recycler moved_bgra_, moved_nv12_;
    std::uint64_t generation_ = 0;  // under which the job was taken
    struct {
        DecodedPicture picture;
        std::uint32_t frame = 0;
        std::uint16_t moved = 0;     // updates applied to it
    } retained_;                     // what was published last
    Rows changed_ = all_rows;        // since then, in what the decoder gave
    std::uint32_t unpublished_ = 0;  // jobs since then, with the current one
    std::optional<Instant> last_publish_;
    bool told_ = false;  // that nothing can be shown

    std::jthread thread_;
};

}  // namespace qz::picture
