#include "host/sessions/video_in.h"

#include "diag/log.h"
#include "diag/perf.h"
#include "host/sessions/notices.h"
#include "proto/cursor.h"

namespace qz::host {

namespace {

constexpr auto key_request_pause = 1s;
constexpr auto oldest_told = 5s;  // older frames say more about the two clocks than about the road
constexpr std::size_t most_cursor_pieces = 64;
constexpr auto picture_patience = 2s;       // before a first picture is asked for again
constexpr std::uint8_t most_requests = 10;  // for it

// A decoded picture in the forms that programs take.
PictureForms forms_of(const picture::ShownPicture& shown) {
    PictureForms forms{.changed = shown.changed};
    if (shown.bgra) forms.frame = event::Frame{{shown.size.width, shown.size.height, shown.bgra}};
    if (shown.nv12) forms.alt = event::FrameAlt{{shown.size.width, shown.size.height, shown.nv12}};
    if (!shown.patches.empty()) {
        event::FrameDelta delta{shown.size.width, shown.size.height, {}};
        for (const auto& patch : shown.patches)
            delta.regions.push_back({patch.x, patch.y, patch.width, patch.height, patch.bgra});
        forms.regions = std::move(delta);
    }
    return forms;
}

picture::FramePipe make_pipe(Host& host, const Seat& seat) {
    const auto wanted = seat.video_in.wanted;
    // Runs on the decode thread. Once the seat has gone, what is on its way to the loop is not shown any more.
    const auto publish = [&host, session = seat.session, user = seat.user, seat_there = std::weak_ptr(wanted),
                          last = std::make_shared<std::uint64_t>()](const picture::ShownPicture& shown) {
        static std::atomic<std::uint64_t> pictures = 0;
        auto forms = forms_of(shown);
        forms.before = std::exchange(*last, ++pictures);
        forms.number = *last;
        asio::post(host.loop, [&host, session, user, seat_there, forms = std::move(forms)] {
            if (seat_there.lock()) fanout_picture(host.programs, {session, user}, forms);
        });
    };
    const auto not_shown = [&host, about = seat.about(), seat_there = std::weak_ptr(wanted)](picture::NoPicture why) {
        asio::post(host.loop, [&host, about, seat_there, why] {
            if (!seat_there.lock()) return;
            notify_about(host, about,
                         why == picture::no_decoder
                             ? "Картинка не показывается: этот ПК не может разобрать её безопасно"
                             : "Картинку того ПК показать не удаётся: её разбор каждый раз обрывается");
        });
    };
    return picture::FramePipe({
        .wanted = [wanted] { return picture::Wanted{.bgra = wanted->bgra, .nv12 = wanted->nv12}; },
        .publish = publish,
        .not_shown = not_shown,
    });
}

void note_network(VideoIn& video) {
    const auto now = Clock::now();
    if (video.last_packet) perf::record("rx.packet.interval", elapsed(*video.last_packet, now));
    video.last_packet = now;
}

void note_age(VideoIn& video, const proto::FrameHeader& frame) {
    const auto age = std::chrono::milliseconds(std::max<std::int64_t>(unix_millis() - std::int64_t(frame.stamp_ms), 0));
    if (age >= oldest_told) return;
    perf::record("rx.wire.age", age);
    if (video.last_age) perf::record("rx.net.jitter", std::chrono::abs(age - *video.last_age));
    video.last_age = age;
}

// Whether the picture can go on from here.
bool take(Host& host, Seat& seat, proto::Channel channel, ByteView payload) {
    auto& video = seat.video_in;
    const auto chunk = channel == proto::Channel::video ? proto::unpack<proto::VideoChunk>(payload) : std::nullopt;
    if (chunk) video.losses.observe(chunk->frame, chunk->index, chunk->count);

    if (auto moves = chunk ? picture::read_moves(*chunk) : std::nullopt) {
        ++host.counters.frames;
        return video.pipe && !video.pipe->show_moves(std::move(*moves));
    }

    auto step = [&] {
        const perf::Span span("rx.chunk");
        return channel == proto::Channel::video ? video.assembly.push(payload) : video.assembly.push_fec(payload);
    }();
    // A key frame needs none of those before it.
    if (const auto gap = video.assembly.take_gap(); gap && !(chunk && chunk->frame.key)) {
        diag("сборка видео: разрыв AU {}, принято {}/{}, причина {}", gap->au, gap->received, gap->count,
             gap->evicted ? "вытеснение недособранного" : "разрыв номеров");
        return false;
    }
    if (!step.frame) return true;
    ++video.frames;
    seat.visit.stage = Visit::inside;
    ++host.counters.frames;
    // A loss after this one asks for another at once.
    if (step.frame->header.key) video.last_key_request.reset();
    perf::record("rx.assembly", step.frame->assembly_time);
    note_age(video, step.frame->header);

    prepare_video(host, seat);
    const auto wants = wanted_pictures(host.programs);
    video.wanted->bgra = wants.frame;
    video.wanted->nv12 = wants.alt;
    const bool goes_on = !video.pipe->show(std::move(*step.frame));
    if (const auto ms = video.pipe->picture_ms(); std::exchange(video.picture_ms, ms) != ms)
        seat.path.send_control(proto::control::PictureTime{ms});
    return goes_on;
}

}  // namespace

void prepare_video(Host& host, Seat& seat) {
    auto& pipe = seat.video_in.pipe;
    if (!pipe) pipe = make_pipe(host, seat);
    pipe->prepare();
}

void on_video(Host& host, Seat& seat, proto::Channel channel, ByteView payload) {
    if (!seat.viewer() || !seat.under_way()) {
        ++host.counters.video_unwanted;
        return;
    }
    ++host.counters.video_packets;
    seat.quality.received += payload.size();
    if (perf::on()) note_network(seat.video_in);
    if (take(host, seat, channel, payload)) return;

    seat.charge(5ms);  // each gap has a line in the log
    ++host.counters.key_requests;
    auto& last = seat.video_in.last_key_request;
    if (last && elapsed(*last) < key_request_pause) return;
    last = Clock::now();
    seat.path.send_control(proto::control::KeyFrameRequest{});
}

void on_cursor(Host& host, Seat& seat, ByteView payload) {
    if (!seat.viewer() || !seat.under_way()) return;
    auto piece = proto::unpack<proto::CursorPiece>(payload);
    if (!piece || piece->count == 0 || piece->count > most_cursor_pieces || piece->index >= piece->count ||
        !piece->width || !piece->height)
        return;
    auto& cursors = seat.video_in.cursors;
    auto cursor = std::ranges::find_if(
        cursors, [&](const auto& known) { return known.shape == piece->shape && known.pieces.size() == piece->count; });
    if (cursor == cursors.end()) {
        if (cursors.size() == 2) cursors.erase(cursors.begin());
        cursor = cursors.insert(cursors.end(), {piece->shape, std::vector<std::optional<Bytes>>(piece->count)});
    }
    auto& slot = cursor->pieces[piece->index];
    if (slot) return;
    slot = std::move(piece->data);
    if (++cursor->received < piece->count) return;

    Bytes pixels;
    for (const auto& part : cursor->pieces) append(pixels, *part);
    cursors.erase(cursors.begin(), cursor + 1);
    if (pixels.size() < std::size_t(piece->width) * piece->height * 4) return;
    seat.charge(1ms);
    fanout_admin_seat(host.programs, seat.about(),
                      event::CursorShape{piece->x, piece->y, piece->hot_x, piece->hot_y, piece->width, piece->height,
                                         std::move(pixels)});
}

void ask_for_first_picture(Host& host, Seat& seat) {
    auto& video = seat.video_in;
    if (!seat.views() || !video.first_requests || video.frames || seat.outside()) return;
    const auto road = seat.path.relayed() ? "через реле" : "напрямую";
    if (video.first_requests < most_requests) {
        if (video.last_key_request && elapsed(*video.last_key_request) < picture_patience) return;
        ++video.first_requests;
        video.last_key_request = Clock::now();
        seat.path.send_control(proto::control::KeyFrameRequest{});
    } else if (!std::exchange(video.first_missed, true)) {
        diag("сеанс {}: картинка не пришла после {} запросов кадра ({})", seat.session, most_requests, road);
        tell_about(host, seat.about(),
                   seat.silent() ? fmt::format("Картинка не приходит ({}). Проверьте, что сеть пропускает "
                                               "UDP/QUIC к серверу, и повторите подключение",
                                               road)
                                 : "Удалённый ПК сейчас не показывает экран");
    }
}

}  // namespace qz::host
