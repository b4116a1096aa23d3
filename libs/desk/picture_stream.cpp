#include "desk/picture_stream.h"

#include <algorithm>
#include <bit>

#include "diag/perf.h"
#include "proto/video.h"

namespace qz::desk {

namespace {
constexpr std::chrono::milliseconds repeat_after = 1s;
constexpr std::chrono::milliseconds usual_pace = 33ms, next_pace = 50ms;
constexpr int overloaded_from = 4;  // late turns among the last 8
}  // namespace

void PictureStream::configure(picture::Settings settings) {
    settings.chroma444 &= picture::chroma444_allowed();  // the viewers take it; does this PC give it?
    encoder_.configure(settings);
}

void PictureStream::rest() {
    encoder_ = {};
    last_.reset();
    key_wanted_ = unfinished_ = false;
    number_ = 0;
}

Instant PictureStream::repeat_at() const {
    if (!last_) return Instant::max();
    const auto last = encoder_.last_output();
    if (encoder_.backend() == picture::Backend::none || !last) return Instant::min();
    return encoder_.refine_at().value_or(*last + repeat_after);
}

Result<std::shared_ptr<const Bytes>> PictureStream::encode(const std::optional<platform::Picture>& fresh,
                                                           Instant captured) {
    Rows changed;
    if (fresh) {
        changed = last_ && last_->number && fresh->before == last_->number ? Rows{fresh->top, fresh->bottom} : all_rows;
        last_ = fresh;
    }
    unfinished_ = false;
    if (!last_) return nullptr;
    auto failed = [&](Error error) {
        encoder_.drop_backend();
        key_wanted_ = true;
        return std::unexpected(std::move(error));
    };
    auto frame =
        encoder_.encode_into(last_->bytes(), {last_->width, last_->height}, key_wanted_, changed, captured, encoded_);
    if (!frame) return failed(frame.error());
    perf::gauge("tx.encode.target_bitrate", bit_rate(encoder_.settings(), frame->size));
    if (const auto quantiser = encoder_.quantiser()) perf::gauge("tx.encode.qp", std::max(*quantiser, 0));

    perf::Span span("tx.chunk");
    // Viewers drop frames with lower numbers as late, so whoever takes over a feed must begin with a higher one: it
    // counts on from the clock, which is faster than frames are made.
    if (!number_) number_ = std::max(std::uint32_t(Clock::now().time_since_epoch() / 2ms), 1u);
    auto blob = blobs_.take();
    blob->clear();
    const auto [size, key, unfinished] = *frame;
    auto cut = proto::video_chunks_blob(
        {number_, std::uint64_t(std::max<std::int64_t>(unix_millis(), 0)), size.width, size.height, key}, encoded_,
        *blob);
    if (!cut) return failed(cut.error());
    if (key) key_wanted_ = false;
    unfinished_ = unfinished;
    number_ = std::max(number_ + 1, 1u);
    return blob;
}

void PictureStream::note_turn(Clock::duration took, bool fresh) {
    // Who makes a picture in 40 ms would gain nothing by one every 50.
    bool late = took > (pace() < usual_pace ? pace() : std::max(pace(), next_pace));
    // A new page may take longer, and so may making it finer: only pictures that follow each other count.
    const auto now = Clock::now(), start = now - took;
    const bool follows = fresh && (!last_turn_ || start <= *last_turn_ + std::max<Clock::duration>(took, next_pace));
    last_turn_ = now;
    late_turns_ = follows ? std::uint8_t(late_turns_ << 1 | late) : 0;
}

bool PictureStream::overloaded() const { return std::popcount(late_turns_) >= overloaded_from; }

}  // namespace qz::desk
