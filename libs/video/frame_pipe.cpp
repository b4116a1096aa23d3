#include "video/frame_pipe.h"

#include <system_error>

#include "video/decode_worker.h"

namespace qz::picture {

FramePipe::FramePipe(Watchers watchers) : watchers_(std::move(watchers)) {}
FramePipe::FramePipe(FramePipe&&) noexcept = default;
FramePipe& FramePipe::operator=(FramePipe&&) noexcept = default;
FramePipe::~FramePipe() = default;

bool FramePipe::show(proto::VideoFrame frame) {
    if (!worker_ || worker_->ended()) {
        try {
            worker_ = std::make_unique<DecodeWorker>(watchers_);
        } catch (const std::system_error&) {
            return true;  // no thread to be had: the next frame tries again
        }
    }
    const bool wanted = worker_->take_key_wanted();
    return worker_->admit(std::move(frame)) || wanted;
}

bool FramePipe::show_moves(MovedAreas areas) {
    if (!worker_ || worker_->ended() || worker_->key_wanted()) return true;
    return worker_->admit(std::move(areas));
}

void FramePipe::fence() {
    if (worker_) worker_->fence();
}

}  // namespace qz::picture
