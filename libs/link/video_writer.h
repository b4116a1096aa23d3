// Sends the pictures of one path at a given rate, so that nobody waits for the road and no queue on it overflows.
//
// A picture is taken whole or not at all. Whatever gets lost or too old on the way takes all that waits with it, and
// from then on nothing but a key frame is taken.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/loop.h"
#include "proto/cipher.h"

namespace qz::link {

class VideoWriter {
public:
    // Sends one sealed datagram.
    using Write = std::function<Task<Result<>>(ByteView datagram)>;
    enum class Road {
        relay,   // loses nothing; the writer ends with the first failure
        direct,  // may lose any datagram
    };
    VideoWriter(Loop& loop, Road road, Write write);
    VideoWriter(const VideoWriter&) = delete;
    ~VideoWriter();

    using Seal = std::function<bool(proto::Channel channel, ByteView payload, Bytes& datagram)>;
    struct Sent {
        bool taken;
        bool need_key;  // a key frame is still to be written
    };
    // `blob` is the picture as a chunk blob.
    Sent send(ByteView blob, bool key, const Seal& seal);
    // Drops what waits; the next picture must be a key frame.
    void recover();
    // The same, and gives up the picture that is being written: what it builds on got lost, or a part of it.
    void start_over();

    void set_pace(std::uint32_t bits_per_second);  // 0, as at first: as fast as it goes
    void set_rough(bool rough);                    // the direct road loses much: send more than once
    // Called on the loop after each picture that is through, after each recovery, and when a picture has to wait for
    // the pace.
    void set_wake(std::function<void()> wake);

    struct Figures {
        Clock::duration last_frame_age{};                   // from its queueing to its last write
        Clock::duration write_time{};                       // spent in writes since take_progress
        Clock::duration oldest_pending_age{};               // of pictures that are no key frames
        std::uint64_t queued_frames = 0, queued_bytes = 0;  // with the one being written
        std::uint64_t packets_since_take = 0;
        bool last_key = false;  // the last picture was a key frame
        bool need_key = true;
        bool failed = false;
    };
    Figures figures() const;
    // What went out since the last call, as the peer counts it.
    struct Written {
        Instant at;
        std::uint64_t bytes;
        bool key, begins;  // of a key frame; the first of a picture
    };
    std::vector<Written> take_written();
    // The figures, once for each change.
    std::optional<Figures> take_progress();

private:
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace qz::link
