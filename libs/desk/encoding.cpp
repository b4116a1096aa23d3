#include "desk/encoding.h"

#include <algorithm>
#include <utility>

#include "diag/log.h"
#include "diag/perf.h"
#include "diag/tasks.h"
#include "platform/machine.h"

namespace qz::desk {

namespace {
constexpr auto sender_busy = 5ms;  // how often to ask for the last frame to be taken
}  // namespace

Encoding::Encoding(FeedParts& parts)
    : parts_(parts), thread_(start_thread("qzandrel-encode", [this](std::stop_token stop) {
          bool again = false;
          persist("qzandrel-encode", stop, [&] {
              if (std::exchange(again, true)) rest();
              run(stop);
          });
      })) {}

std::optional<Instant> Encoding::wants_picture() const {
    std::lock_guard guard(lock_);
    if (waiting_ || !parts_.pictures.free()) return {};
    return due_;
}

void Encoding::tell(auto change) {
    std::lock_guard guard(lock_);
    change();
    news_ = true;
    changed_.notify_one();
}
void Encoding::give(CapturedPicture picture) {
    tell([&] { waiting_ = std::move(picture); });
}
void Encoding::still() {
    std::lock_guard guard(lock_);
    if (std::exchange(still_, true)) return;
    news_ = true;
    changed_.notify_one();
}
void Encoding::request_key_frame(bool newcomer) {
    tell([&] {
        key_wanted_ = true;
        newcomer_ |= newcomer;
    });
}
void Encoding::rest() {
    tell([&] {
        waiting_.reset();
        rest_ = true;
    });
}

void Encoding::run(const std::stop_token& stop) {
    std::unique_lock guard(lock_);
    bool key_at_once = false;
    while (!stop.stop_requested()) {
        if (std::exchange(rest_, false)) {
            stream_.rest();
            platform::give_back_freed_memory();  // up to 100 MiB
        }
        if (std::exchange(key_wanted_, false)) {
            stream_.request_key_frame(std::exchange(newcomer_, false));
            key_at_once = true;
        }
        auto now = Clock::now();
        bool any = waiting_ || stream_.unfinished() || (still_ && stream_.has_picture());
        bool rest = stream_.unfinished(), patient = parts_.settings().picture_ms;
        bool at_once = any && (key_at_once || (rest && !patient) || (waiting_ && waiting_->urgent));
        auto next = !any                                       ? Instant::max()
                    : waiting_ || rest || stream_.key_wanted() ? due_
                                                               : std::max(due_, stream_.repeat_at());
        if (now < next && !at_once) {
            changed_.wait_for(guard, stop, std::min<Clock::duration>(next - now, 1h),
                              [&] { return std::exchange(news_, false); });
            continue;
        }
        auto place = parts_.pictures.reserve();
        if (!place || parts_.helper_up) {
            still_ = false;  // who knows how long this takes
            changed_.wait_for(guard, stop, sender_busy, [] { return false; });
            continue;
        }
        auto fresh = std::exchange(waiting_, std::nullopt);
        key_at_once = still_ = false;
        guard.unlock();
        encode(std::move(fresh), std::move(*place));
        guard.lock();
        due_ = now + stream_.pace();
        parts_.bell.ring();
    }
}

void Encoding::encode(std::optional<CapturedPicture> fresh,
                      FrameAdmission<std::shared_ptr<const Bytes>>::Reservation place) {
    const perf::Span span("tx.frame");
    auto start = Clock::now();
    if (fresh)
        perf::record(fresh->urgent ? "tx.encode.queue.input" : "tx.encode.queue", start - fresh->start - fresh->took);
    stream_.configure(parts_.settings());
    const bool key = stream_.key_wanted();
    auto frame = stream_.encode(fresh ? std::optional(fresh->picture) : std::nullopt, fresh ? fresh->start : start);
    if (!frame && std::exchange(last_error_, frame.error().text) != frame.error().text)
        diag("помощник стола: {}", last_error_);
    if (frame && *frame) {
        if (key) {  // who asked meanwhile gets this one, unless its number is too low for him
            std::lock_guard guard(lock_);
            key_wanted_ = newcomer_;
        }
        if (place.commit(std::move(*frame)))
            parts_.wake();
        else
            stream_.request_key_frame();  // nobody gets this one
    }
    stream_.note_turn(elapsed(start) + (fresh ? fresh->took : 0ms), fresh.has_value());
    parts_.change_facts([this](auto& facts) { facts.overloaded = stream_.overloaded(); });
}

}  // namespace qz::desk
