#include "video/decode_worker.h"

#include "diag/log.h"
#include "diag/perf.h"
#include "diag/tasks.h"
#include "video/h264.h"
#include "video/receive_stats.h"

namespace qz::picture {
namespace {

std::atomic<Size> usual_size = Size{1920, 1080};  // of what was shown last
constexpr int pictures_in_use = 3;                // at a time, mostly

constexpr auto freeze = 150ms;  // between two pictures, while others were to be shown

// The same fault of every frame is logged once.
void log_failure(const std::string& text) {
    static std::mutex mutex;
    static std::string last;
    std::lock_guard lock(mutex);
    if (text == last) return;
    last = text;
    diag("декодер Admin отверг кадр: {}", text);
}

}  // namespace

DecodeWorker::DecodeWorker(const Watchers& watchers)
    : watchers_(watchers), thread_(start_thread("qzandrel-decode", [this] {
          struct Ending {
              std::atomic<bool>& ended;
              ~Ending() { ended = true; }
          } ending{ended_};
          run();
      })) {}

DecodeWorker::~DecodeWorker() {
    {
        std::lock_guard lock(mutex_);
        closed_ = true;
        queue_.flush();
    }
    wake_.notify_one();
    decoder_.stop();
}

bool DecodeWorker::admit(DecodeJob job) {
    bool dropped;
    {
        std::lock_guard lock(mutex_);
        dropped = queue_.admit(std::move(job), Clock::now());
    }
    wake_.notify_one();
    if (!dropped) return false;
    count_trouble(Trouble::decode_drop);
    perf::record("rx.decode.drop", {});
    return true;
}

void DecodeWorker::fence() {
    std::lock_guard publishing(publishing_);
    std::lock_guard lock(mutex_);
    queue_.flush();
    wake_.notify_one();
}

// Starting a process and taking new memory last longer than decoding does, so the first frame finds both done. Its size
// is guessed: likely it is that of the last one.
void DecodeWorker::warm_up() {
    const auto size = usual_size.load();
    const auto frame = grey_picture(size);
    std::vector<Result<std::optional<DecodedPicture>>> held;  // so that each has memory of its own
    for (int i = 0; i < pictures_in_use; ++i) {
        {
            std::lock_guard lock(mutex_);
            if (closed_ || !queue_.empty()) return;
        }
        held.push_back(decoder_.decode({0, 0, size.width, size.height, true}, frame, {.bgra = true}));
        if (!held.back()) return;  // the first frame tells why
    }
}

void DecodeWorker::run() {
    warm_up();
    for (;;) {
        DecodeQueue::Next next;
        {
            std::unique_lock lock(mutex_);
            wake_.wait(lock, [this] { return closed_ || !queue_.idle(); });
            if (closed_) return;
            next = queue_.take(Clock::now());
            generation_ = queue_.generation();
        }
        if (next.late) key_wanted_ = true;
        if (next.job || next.late) pace_.waited(next.waited, next.behind);
        picture_ms_ = pace_.picture_ms();
        if (next.reset) {
            decoder_.close();
            retained_ = {};
            changed_ = all_rows;
            last_publish_.reset();
            unpublished_ = 0;
        }
        if (!next.job) continue;
        perf::record("rx.decode.queue", next.waited);
        ++unpublished_;
        const auto start = Clock::now();
        if (const auto* frame = std::get_if<proto::VideoFrame>(&*next.job))
            show(*frame, next.outdated);
        else if (!next.outdated)
            show(std::get<MovedAreas>(*next.job));
        pace_.took(elapsed(start));
    }
}

bool DecodeWorker::start_anew() {
    std::lock_guard lock(mutex_);
    if (queue_.generation() != generation_) return false;
    queue_.flush();
    key_wanted_ = true;
    return true;
}

void DecodeWorker::note(const Error& failure) {
    // Also when the queue was flushed meanwhile, as by a process that hangs.
    if (failure.code && !std::exchange(told_, true)) watchers_.not_shown(NoPicture(failure.code));
    if (!start_anew()) return;
    log_failure(failure.text);
    count_trouble(Trouble::decode_error);
    perf::record("rx.decode.error", {});
}

void DecodeWorker::show(const proto::VideoFrame& frame, bool outdated) {
    // An outdated frame is decoded for the sake of those that refer to it.
    const auto wanted = outdated ? Wanted() : watchers_.wanted();
    auto decoded = decoder_.decode(frame.header, frame.data, wanted);
    retained_.moved = 0;
    if (!decoded) return note(decoded.error());
    told_ = false;
    if (*decoded) {
        perf::Span span("rx.fanout");
        changed_ = changed_.with((*decoded)->changed);
        if (!publish(**decoded, {}, changed_)) return;
        changed_ = {};
        usual_size = (*decoded)->size;
        retained_ = {std::move(**decoded), frame.header.au, 0};
    }
}

void DecodeWorker::show(const MovedAreas& areas) {
    auto& [picture, frame, moved] = retained_;
    if ((!picture.bgra && !picture.nv12) || frame != areas.base || picture.size != areas.size ||
        moved != areas.sequence) {
        start_anew();
        return;
    }
    // What is shared never changes, so a copy moves.
    const auto apply = [&](SharedBytes& shared, Recycler& buffers, auto move) {
        if (!shared) return;
        auto bytes = buffers.take();
        bytes->assign(shared->begin(), shared->end());
        move(*bytes, areas);
        shared = std::move(bytes);
    };
    apply(picture.bgra, moved_bgra_, move_bgra);
    apply(picture.nv12, moved_nv12_, move_nv12);
    ++moved;
    changed_ = all_rows;  // the decoder knows nothing of the moves
    publish(picture, picture.bgra ? moved_patches(*picture.bgra, areas) : std::vector<Patch>(), all_rows);
}

bool DecodeWorker::publish(const DecodedPicture& picture, std::vector<Patch> patches, Rows changed) {
    const ShownPicture shown{picture.size, picture.nv12, picture.bgra, std::move(patches), changed};
    std::lock_guard publishing(publishing_);
    {
        std::lock_guard lock(mutex_);
        if (closed_ || queue_.generation() != generation_) return false;
    }
    watchers_.publish(shown);
    note_published();
    return true;
}

void DecodeWorker::note_published() {
    const auto now = Clock::now();
    if (const auto previous = std::exchange(last_publish_, now)) {
        const auto interval = elapsed(*previous, now);
        perf::record("rx.frame.interval", interval);
        if (interval >= freeze && unpublished_ >= 2) {
            count_trouble(Trouble::freeze);
            perf::record("rx.frame.freeze", interval);
            diag("rx freeze: interval_ms={} unpublished_au={}", interval / 1ms, unpublished_);
        }
    }
    unpublished_ = 0;
    set_receive_gauges();
}

}  // namespace qz::picture
