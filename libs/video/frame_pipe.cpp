#include "video/frame_pipe.h"

#include <system_error>

#include "video/decode_worker.h"

namespace qz::picture {

FramePipe::FramePipe(Watchers watchers) : watchers_(std::move(watchers)) {}
FramePipe::FramePipe(FramePipe&&) noexcept = default;
FramePipe& FramePipe::operator=(FramePipe&&) noexcept = default;
FramePipe::~FramePipe() = default;

bool FramePipe::prepare() {
    if (worker_ && !worker_->ended()) return true;
    try {
        worker_ = std::make_unique<DecodeWorker>(watchers_);
        return true;
    } catch (const std::system_error&) {
        return false;
    }
}

bool FramePipe::show(proto::VideoFrame frame) {
    if (!prepare()) return true;
    const bool wanted = worker_->take_key_wanted();
    return worker_->admit(std::move(frame)) || wanted;
}

bool FramePipe::show_moves(MovedAreas areas) {
    if (!worker_ || worker_->ended() || worker_->key_wanted()) return true;
    return worker_->admit(std::move(areas));
}

std::uint32_t FramePipe::picture_ms() const { return worker_ ? worker_->picture_ms() : 0; }

void FramePipe::fence() {
    if (worker_) worker_->fence();
}

}  // namespace qz::picture
