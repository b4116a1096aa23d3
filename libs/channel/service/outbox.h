// What waits to be written to one connected program: events in their order, and the newest picture only.
// The host puts them in and never waits; the program's writer thread takes them out.
#pragma once
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "channel/picture_ring.h"
#include "channel/service/packed_event.h"

namespace qz {

class Outbox {
public:
    // `cut` ends the connection of a program that lets too much pile up.
    explicit Outbox(std::function<void()> cut = {}) : cut_(std::move(cut)) {}

    // False once the program is gone.
    bool push(SharedFrame frame);
    void show(PictureEvent picture, Rows changed = all_rows);  // since the one that was shown before
    bool picture_waits() const;                                // the last one was not taken yet
    void drop_picture();                                       // that waits
    // Pictures that fit go through the ring, as long as the program says that it sees it.
    void use_ring(std::shared_ptr<ring::Writer> ring);
    void ring_attached(bool attached);
    bool has_ring() const;

    void close();
    bool closed() const;

    struct Batch {
        std::vector<SharedFrame> events;
        std::optional<PictureEvent> picture;
        Rows changed;  // in it, since the one that was taken before
        std::shared_ptr<ring::Writer> ring;
    };
    // Waits until there is something; nothing once closed.
    std::optional<Batch> take();

private:
    mutable std::mutex mutex_;
    std::condition_variable filled_;
    std::function<void()> cut_;
    Batch waiting_;
    Rows changed_;
    std::shared_ptr<ring::Writer> ring_;
    std::size_t taken_ = 0, bytes_ = 0, taken_bytes_ = 0;  // what was taken counts until it is written
    bool attached_ = false, closed_ = false;
};

}  // namespace qz
