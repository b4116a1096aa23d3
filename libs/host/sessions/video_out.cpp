#include "host/sessions/video_out.h"

#include "diag/log.h"
#include "diag/perf.h"
#include "link/video_writer.h"
#include "platform/places.h"
#include "proto/cursor.h"

namespace qz::host {

namespace {

constexpr auto patience = 500ms;  // with a viewer whose road is slower than the others'
constexpr auto rough_for = 60s;   // after a loss that parity did not mend

double ms(Clock::duration time) { return std::chrono::duration<double, std::milli>(time).count(); }

// For QZ_VIDIAG: how often pictures could go on their way, and what that took, every 5 seconds.
struct SendFigures {
    std::uint64_t wakes = 0, taken = 0, not_ready = 0;
    Clock::duration time{};
    Instant told = Clock::now();

    void tell() {
        if (elapsed(told) < 5s) return;
        diag("SEND wakes={} takes={} sready_no={} arm_ms={}", wakes, taken, not_ready, time / 1ms);
        *this = {};
    }
} figures;

void request_key_frame(DesktopFeed& feed, Seat& seat) {
    if (!seat.video_out.left_behind()) feed.request_key_frame();
}

// Takes in how the writer has got on since the last time. False: it still has enough to do.
bool read_progress(Host& host, DesktopFeed& feed, Seat& seat) {
    auto& writer = *seat.path.video_writer();
    writer.set_wake([&host] { host.video_news.raise(); });
    probe_road(seat);
    if (const auto done = writer.take_progress()) {
        perf::record("net.write", done->last_frame_age);
        perf::record("net.pending", done->oldest_pending_age);
        perf::record("net.socket", done->write_time);
        if (platform::variable("QZ_VIDIAG"))
            diag("VIDIAG-W pkt={} sock_ms={:.1f} write_ms={:.1f} pend_ms={:.1f} key={}", done->packets_since_take,
                 ms(done->write_time), ms(done->last_frame_age), ms(done->oldest_pending_age), done->last_key);
        if (done->need_key) request_key_frame(feed, seat);
    }
    const auto now = writer.figures();
    return now.failed || now.queued_frames == 0 || (now.queued_frames == 1 && !now.need_key);
}

void send_picture(Host& host, DesktopFeed& feed, Seat& seat, ByteView blob, std::span<const ByteView> chunks,
                  const proto::FrameHeader& frame) {
    auto& out = seat.video_out;
    auto& writer = *seat.path.video_writer();
    const bool follows = out.last_picture == frame.au - 1 && !writer.figures().need_key;
    if (!follows && (!frame.key || out.left_behind())) return request_key_frame(feed, seat);

    writer.set_rough(out.last_loss && elapsed(*out.last_loss) < rough_for);
    const bool taken = seat.path.send_video(blob, frame.key).taken;
    ++(taken ? host.counters.pictures_sent : host.counters.pictures_refused);
    if (!taken) request_key_frame(feed, seat);
    if (taken && platform::variable("QZ_VIDIAG"))
        diag("VIDIAG key={} au={} pending_ms={} pace_kbps={}", frame.key, blob.size(),
             std::int64_t(ms(writer.figures().oldest_pending_age)), seat.quality.video_pace() / 1000);
    const auto last = std::exchange(out.last_picture, taken ? std::optional(frame.au) : std::nullopt);
    if (last.has_value() != taken)
        diag("сеанс {}: кадр в путь: частей {}, максимум {} Б, ключевой: {}, пин: {}, в очереди: {}, записан: false",
             seat.session, chunks.size(), std::ranges::max(chunks, {}, &ByteView::size).size(), frame.key,
             out.feed.screen ? int(*out.feed.screen) : -1, taken);
}

void send_feed(Host& host, DesktopFeed& feed) {
    std::vector<Seat*> watching;
    for (auto& seat : host.seats.incoming)
        if (seat.watched() && &host.feed.feed_of(seat.video_out.feed) == &feed) watching.push_back(&seat);

    for (const auto& piece : feed.take_cursor()) {
        const auto send = proto::is_place(piece) ? &link::PathFollower::send_channel : &link::PathFollower::send_surely;
        for (auto* seat : watching) (seat->path.*send)(proto::Channel::cursor, piece);
    }

    // The encoder makes no further picture while one waits: better a late one than one that piles up. But who stays
    // behind does not hold up the others for long.
    std::vector<Seat*> ready;
    bool wait = false;
    for (auto* seat : watching) {
        auto& since = seat->video_out.behind_since;
        if (read_progress(host, feed, *seat)) {
            since.reset();
            ready.push_back(seat);
            continue;
        }
        if (!since) since = Clock::now();
        wait |= !seat->video_out.left_behind() && elapsed(*since) < patience;
    }
    wait |= ready.empty() && !watching.empty();
    const auto blob = wait ? nullptr : feed.take_picture();
    figures.not_ready += wait;
    if (!blob) return;
    const perf::Span span("tx.send");
    ++figures.taken;
    const auto chunks = proto::blob_chunks(*blob);
    const auto first = chunks.empty() ? std::nullopt : proto::unpack<proto::VideoChunk>(chunks.front());
    if (!first) return;
    for (auto* seat : ready) send_picture(host, feed, *seat, *blob, chunks, first->frame);
}

}  // namespace

void probe_road(Seat& seat) {
    auto& quality = seat.quality;
    auto* writer = seat.path.video_writer();
    if (!writer) return;
    quality.set_lossy(!seat.path.relayed());
    for (const auto& [at, bytes, key, begins] : writer->take_written()) quality.sent(at, bytes, key, begins);
    if (!seat.watched() || !seat.opened) return quality.rest();
    if (const auto probe = quality.tick(Clock::now())) seat.path.send_control(proto::control::QualityProbe{*probe});
    writer->set_pace(platform::variable("QZ_NOPACE") ? 0 : quality.video_pace());
}

void send_video(Host& host) {
    const auto start = Clock::now();
    send_feed(host, host.feed);
    for (auto* satellite : host.feed.satellites()) send_feed(host, *satellite);
    ++figures.wakes;
    figures.time += elapsed(start);
    if (platform::variable("QZ_VIDIAG")) figures.tell();
}

}  // namespace qz::host
