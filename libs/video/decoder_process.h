// StreamDecoder in a process of its own, without rights: what a peer sends is parsed there.
#pragma once
#include <mutex>
#include <optional>
#include <vector>

#include "platform/confinement.h"
#include "platform/processes.h"
#include "proto/video.h"
#include "video/picture.h"

namespace qz::picture {

class DecoderProcess {
public:
    DecoderProcess() = default;
    DecoderProcess(const DecoderProcess&) = delete;
    ~DecoderProcess() { end(); }

    // As StreamDecoder. The pictures can still change; their sizes are right. Once the process has ended the next frame
    // starts another one, but a peer may send what ends them all: then that takes longer each time.
    Result<std::optional<DecodedPicture>> decode(const proto::FrameHeader& header, ByteView frame, Wanted wanted);
    void close() { anew_ = true; }
    // From any thread: the others don't wait any more, whatever the process does.
    void stop();

private:
    Result<> start();
    void end();
    std::unexpected<Error> give_up(std::string why, NoPicture code = decoder_ends);
    Result<std::size_t> free_canvas();

    std::mutex mutex_;  // link_ when it changes, stopped_
    platform::ConfinedLink link_;
    bool stopped_ = false;
    std::optional<platform::Child> process_;
    std::optional<Instant> started_, again_at_;
    int failures_ = 0;  // in a row
    Error last_failure_;
    bool anew_ = false;
    std::vector<std::shared_ptr<platform::LentMemory>> canvases_;
};

// That process.
int decoder_main();

}  // namespace qz::picture
