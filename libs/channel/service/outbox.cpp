#include "channel/service/outbox.h"

namespace qz {

namespace {
constexpr std::size_t max_events = 10'000;
constexpr std::size_t max_bytes = 64 << 20;
}  // namespace

bool Outbox::push(SharedFrame frame) {
    std::unique_lock lock(mutex_);
    if (closed_) return false;
    bytes_ += frame->size();
    waiting_.events.push_back(std::move(frame));
    const bool fits = waiting_.events.size() + taken_ <= max_events && bytes_ <= max_bytes;
    if (!fits) closed_ = true;
    lock.unlock();
    filled_.notify_one();
    if (!fits && cut_) cut_();
    return fits;
}

void Outbox::show(PictureEvent picture, Rows changed) {
    {
        std::lock_guard lock(mutex_);
        changed_ = changed_.with(changed);
        waiting_.picture = std::move(picture);
    }
    filled_.notify_one();
}

bool Outbox::picture_waits() const {
    std::lock_guard lock(mutex_);
    return waiting_.picture.has_value();
}

void Outbox::drop_picture() {
    std::lock_guard lock(mutex_);
    waiting_.picture.reset();
}

void Outbox::use_ring(std::shared_ptr<ring::Writer> ring) {
    std::lock_guard lock(mutex_);
    ring_ = std::move(ring);
    attached_ = false;
}

void Outbox::ring_attached(bool attached) {
    std::lock_guard lock(mutex_);
    attached_ = attached;
}

bool Outbox::has_ring() const {
    std::lock_guard lock(mutex_);
    return ring_ != nullptr;
}

void Outbox::close() {
    {
        std::lock_guard lock(mutex_);
        closed_ = true;
    }
    filled_.notify_one();
}

bool Outbox::closed() const {
    std::lock_guard lock(mutex_);
    return closed_;
}

std::optional<Outbox::Batch> Outbox::take() {
    std::unique_lock lock(mutex_);
    bytes_ -= std::exchange(taken_bytes_, 0);
    taken_ = 0;
    filled_.wait(lock, [&] { return closed_ || !waiting_.events.empty() || waiting_.picture; });
    if (closed_) return {};
    taken_ = waiting_.events.size();
    taken_bytes_ = bytes_;
    Batch batch = std::exchange(waiting_, {});
    if (batch.picture) batch.changed = std::exchange(changed_, {});
    if (attached_) batch.ring = ring_;
    return batch;
}

}  // namespace qz
