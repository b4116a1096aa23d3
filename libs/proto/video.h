// Encoded pictures on their way: cut into chunks that fit a datagram, put together again at the other end, with one
// parity piece for every 8 chunks of a key frame, from which one lost chunk can be rebuilt.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/clock.h"
#include "base/result.h"
#include "proto/cipher.h"
#include "proto/pack.h"

namespace qz::proto {

inline constexpr std::size_t chunk_data_size = 900;
inline constexpr std::size_t max_chunks = 1024;
inline constexpr std::size_t parity_group = 8;

struct FrameHeader {
    std::uint32_t au;        // number of the frame; the next frame has the next number
    std::uint64_t stamp_ms;  // the sender's wall clock when the frame was cut
    std::uint32_t width, height;
    bool key;

    bool operator==(const FrameHeader&) const = default;
};

// One piece of a frame. A chunk with count 0 is no picture but a list of moves; its reader knows.
struct VideoChunk {
    FrameHeader frame;
    std::uint16_t index, count;
    ByteView data;  // borrowed: from the frame when written, from the datagram when read
};

// Rebuilds one lost chunk of a group: the XOR of the encoded chunks, padded to the longest.
struct FecChunk {
    std::uint32_t au;
    std::uint16_t group, groups;
    std::vector<std::uint16_t> lengths;
    Bytes parity;
};

// Appends the frame as a chunk blob to `out`: length (4 bytes) and encoding of each chunk. Fails for a frame that is
// empty or over 921,600 bytes.
Result<> video_chunks_blob(const FrameHeader& frame, ByteView data, Bytes& out);

// The chunks of a blob; bytes at its end that form no whole chunk are left out.
std::vector<ByteView> blob_chunks(ByteView blob);

// Up to 8 encoded chunks give one encoded FecChunk.
Bytes fec_encode(std::uint32_t au, std::uint16_t group, std::uint16_t groups, std::span<const ByteView> chunks);

using SendPiece = std::function<bool(Channel channel, ByteView payload)>;

// Hands out the payloads of a frame in sending order: its chunks and, for a key frame, the parity of each group
// right after it. Ends early, with false, when `send` returns false.
bool send_frame(std::span<const ByteView> chunks, bool key, const SendPiece& send);

// The same for a road that loses datagrams, mostly several in a row: the chunks of a group go far from each other, and
// every frame has parity. `rough` adds some for half of each group, so that two of its chunks may get lost.
bool send_frame_spread(std::span<const ByteView> chunks, bool rough, const SendPiece& send);

// A frame put together. Its memory goes back to the assembly when the frame goes, on whatever thread.
class VideoFrame {
public:
    FrameHeader header;
    Clock::duration assembly_time;  // from its first chunk to its last
    Bytes data;

    VideoFrame() = default;
    VideoFrame(VideoFrame&&) = default;
    VideoFrame& operator=(VideoFrame&&) = default;
    ~VideoFrame();

private:
    friend class VideoAssembly;
    struct Pool;
    std::shared_ptr<Pool> pool_;
};

// Puts the pieces of the newest frame of one picture stream together.
class VideoAssembly {
public:
    VideoAssembly();

    struct Step {
        bool valid;  // the piece kept the rules, though it may have come too late
        std::optional<VideoFrame> frame;
    };
    Step push(ByteView chunk, Instant now = Clock::now());
    Step push_fec(ByteView parity, Instant now = Clock::now());

    // A frame was given up, or frame numbers were skipped.
    struct Gap {
        bool evicted;  // it was being assembled when a newer one began
        std::uint32_t au;
        std::size_t received, count;
    };
    std::optional<Gap> take_gap() { return std::exchange(gap_, {}); }

private:
    void begin(const VideoChunk& first, Instant now);
    Step store(const VideoChunk& chunk, Instant now);
    Step rebuild(std::uint16_t group, Instant now);

    std::optional<FrameHeader> frame_;  // the last one begun
    Instant begun_;
    std::size_t count_ = 0;  // 0: the frame is complete
    std::size_t received_ = 0;
    Bytes buffer_;
    std::vector<std::uint16_t> lengths_;  // of each chunk; 0 while it is missing
    std::map<std::uint16_t, FecChunk> parity_;
    std::optional<Gap> gap_;
    std::shared_ptr<VideoFrame::Pool> pool_;
};

// Counts what arrives of each frame, before assembly and recovery.
class AuLossObserver {
public:
    void observe(const FrameHeader& frame, std::uint16_t index, std::uint16_t count);

    std::uint64_t complete = 0, lost = 0, duplicates = 0;

private:
    std::optional<FrameHeader> frame_;
    std::vector<bool> seen_;
    std::size_t seen_count_ = 0;
};

extern template void pack_to(Bytes&, const VideoChunk&);
extern template std::optional<VideoChunk> unpack(ByteView, const char**);

}  // namespace qz::proto
