#include "host/sessions/opened.h"

#include "channel/sentences.h"
#include "diag/log.h"
#include "host/sessions/access.h"
#include "host/sessions/feeds.h"
#include "host/sessions/notices.h"
#include "host/sessions/packet.h"
#include "host/sessions/video_in.h"
#include "lan/wake.h"
#include "link/video_writer.h"
#include "proto/errors.h"

namespace qz::host {

namespace control = proto::control;

link::PathSetup path_setup(Host& host, bool is_initiator, std::function<void(Result<link::PathOutcome>)> report) {
    return {.is_initiator = is_initiator,
            .device = host.server.device(),
            .ask = [&host](proto::Wire request) { return host.server.call(std::move(request)); },
            .report = std::move(report),
            .direct_allowed = platform::variable("QZ_FORCE_RELAY") != "1",
            .relay_certificate = host.relay_certificate};
}

std::unique_ptr<Seat> open_seat(Host& host, std::string session, std::optional<std::string> outgoing_to) {
    // The reports come while the path, and so the seat, is there.
    auto serial = std::make_shared<std::uint64_t>();
    auto setup = path_setup(host, outgoing_to.has_value(), [&host, serial](const Result<link::PathOutcome>& outcome) {
        if (auto* seat = host.seats.by_serial(*serial)) on_path(host, *seat, outcome);
    });
    auto seat = std::make_unique<Seat>(host, std::move(session), link::PathFollower(host.loop, std::move(setup)));
    *serial = seat->serial;
    seat->outgoing_to = std::move(outgoing_to);
    return seat;
}

SeatPtr* place_in_line(Host& host, const std::string& session, bool known) {
    auto& seats = host.seats.incoming;
    if (auto* place = seats.place_for(session)) return place;
    auto* gone = host.seats.gives_way(known);
    if (!gone) return nullptr;
    if (!gone->unheard()) diag("сеанс {}: очередь входа полна, место занял другой", gone->short_key());
    say_goodbye(host, *gone);
    seats.drop_if([&](const Seat& seat) { return &seat == gone; });
    return seats.place_for(session);
}

Seat* ensure_in(Host& host, const std::string& session, bool known) {
    auto* place = place_in_line(host, session, known);
    if (!place) return nullptr;
    if (!*place) {
        *place = open_seat(host, session);
        start_receiving(host, **place);
    }
    return place->get();
}

Result<Seat*> open_visit(Host& host, const proto::wire::SessionOpened& session, const std::string& number,
                         std::uint32_t user, std::string specialist_name) {
    const auto& id = session.session_id;
    const auto* running = host.seats.outgoing.by_id(id);
    // Only who dials the same number again may get the name of a running session: whatever else follows that name would
    // go to another PC.
    if (find_target(host.hand_outs, id) || (running && !(running->outgoing_to == number && running->user == user)))
        return fail("Сервер спутал новый сеанс с открытым. Подключитесь ещё раз");
    auto made = open_seat(host, id, number.empty() ? "по приглашению" : number);
    auto& seat = *made;
    seat.user = user;
    seat.specialist_name = std::move(specialist_name);
    begin_visit(seat, session.needs_password, session.needs_allow);
    if (running) {
        seat.was_with = running->device();
        seat.clipboard.copies = running->clipboard.left();
    }
    make_room_for_visit(host, user);
    if (!host.seats.outgoing.push(std::move(made))) {
        decline(host, id);
        return fail(fmt::format("Лимит исходящих сеансов — не больше {}", OutSeats::most));
    }
    start_receiving(host, seat);
    return &seat;
}

void decline(Host& host, const std::string& session) {
    const bool is_running = host.seats.outgoing.by_id(session) || find_target(host.hand_outs, session);
    if (!is_running) host.tell_server(proto::wire::Hangup{session});
}

void begin_visit(Seat& seat, bool by_password, bool asks_person) {
    seat.visit.by_password = by_password;
    seat.visit.stage = asks_person ? Visit::asks_person : by_password ? Visit::wants_password : Visit::called;
    // Some servers have the key agreed only after the answer.
    if (asks_person) seat.key_due += question_stands;
}

void make_room_for_visit(Host& host, std::uint32_t user) {
    if (!host.seats.outgoing.full(user)) return;
    Seat* gone = nullptr;
    for (auto& seat : host.seats.outgoing)
        if (seat.user == user && seat.gone() && (!gone || seat.last_heard < gone->last_heard)) gone = &seat;
    if (!gone) return;
    say_goodbye(host, *gone);
    notify_about(host, gone->about(), "Сеанс закрыт: связь потеряна");
    drop_outgoing(host, gone->session);
}

void tell_dialled(Host& host, std::uint32_t user, const Seat* seat) {
    notify_admin(host, user,
                 seat && seat->ready() ? "Сеанс с этим ПК уже открыт" : "Запрос к этому ПК уже ждёт ответа");
}

void tell_road(Host& host, const Seat& seat) {
    notify_both(host, seat, seat.path.loses() ? sentence::road_direct : sentence::road_relayed);
}

void seat_opened(Host& host, Seat& seat, bool relayed) {
    seat.opened = true;
    seat.quality.new_road();
    seat.video_out.last_picture.reset();
    diag("сеанс {}: путь {}", seat.session, relayed ? "реле" : "прямой");
    if (relayed)
        diag("сеанс {}: реле-полосы видео/объёмная открыты: {}; счётчики приёма активны", seat.session,
             seat.path.relayed() ? "да" : "нет");
    seat.loss_reported = false;
    tell_road(host, seat);

    if (!seat.path.opened()) seat.path.send_control(control::ControlOpen{});
    seat.path.set_opened();
    if (seat.under_way()) ensure_seat_log(host, seat);

    if (seat.viewer()) {
        prepare_video(host, seat);
        if (seat.visit.stage == Visit::wants_password && !seat.visit.password && !seat.visit.sent)
            notify_about(host, seat.about(), "Введите пароль доступа и нажмите «Отправить пароль»");
        flush_access_early(host, seat);
        seat.video_in.first_requests = 1;
        seat.path.send_control(control::KeyFrameRequest{});
        seat.path.send_control(control::TakesMoveHints{true});
        seat.path.send_control(control::TakesFullChroma{true});
        seat.path.send_control(control::TakesWindowFrame{true});
        seat.path.send_control(control::TakesRows{picture::most_rows});
        if (!seat.specialist_name.empty()) seat.path.send_control(control::SpecialistName{seat.specialist_name});
        return;
    }
    publish_monitors(host, seat);
    tell_mac(seat);
    refresh_live(host);
    if (seat.watched()) host.feed.feed_of(seat.video_out.feed).request_key_frame();
}

void on_path(Host& host, Seat& seat, const Result<link::PathOutcome>& outcome) {
    if (outcome) {
        if (*outcome != link::PathOutcome::unchanged) seat_opened(host, seat, *outcome == link::PathOutcome::relayed);
        return;
    }
    const std::string_view reason = outcome.error().text;
    diag("сеанс {}: путь не открылся: {}", seat.session, reason);
    const auto code = outcome.error().code;
    const bool forged = code == proto::forged_key || code == proto::crypto_mismatch;
    // What was refused needs no path any more, and for one that never opened another is looked for.
    if ((seat.over || !seat.opened) && !forged) return;
    // The server's reason alone could pass for something that this PC says.
    notify_both(host, seat,
                forged ? "Сеанс прерван: проверка безопасности не пройдена (возможна подмена ключей)"
                       : fmt::format("Путь не открылся: {}", reason));
    if (forged) seat.end();
}

void say_goodbye(Host& host, Seat& seat) {
    // What lies on a dead road until it is back would keep the peer from coming back, too.
    if (seat.lan || !seat.path.lost()) seat.path.send_control(control::HangUp{});
    if (!seat.lan) host.tell_server(proto::wire::Hangup{seat.session});
}

void drop_pictures(Host& host, const About& about) {
    for (const auto& program : host.programs) {
        if (program->role != Role::Admin || !program->follows(about)) continue;
        program->outbox->drop_picture();
        program->last_picture = 0;
    }
}

void drop_outgoing(Host& host, std::string session) {
    auto& outgoing = host.seats.outgoing;
    const auto* seat = outgoing.by_id(session);
    const About about{session, seat ? seat->user : std::nullopt};
    outgoing.drop(session);
    drop_pictures(host, about);
    fanout_admin(host.programs, about.user, event::SessionClosed{session});
}

void publish_monitors(Host& host, Seat& seat) {
    if (!seat.hosts() || !seat.ready()) return;
    if (auto cards = host.feed.screens(); !cards.empty()) seat.path.send_control(control::Monitors{std::move(cards)});
}

void publish_window_frame(Host& host) {
    for (auto& seat : host.seats.incoming) {
        if (!seat.watched() || !seat.video_out.takes_window_frame) continue;
        const auto& frame = host.feed.feed_of(seat.video_out.feed).window_frame();
        if (std::exchange(seat.video_out.window_frame_seen, frame.change) == frame.change) continue;
        seat.path.send_control(control::WindowFrame{frame.x, frame.y, frame.width, frame.height, frame.dragging});
    }
}

void tell_mac(Seat& seat) {
    if (!seat.hosts() || !seat.ready() || !(seat.guest.rights & proto::policy::view)) return;
    if (const auto mac = wake::local_mac()) seat.path.send_control(control::WakeAddress{*mac});
}

void tell_changed_monitors(Host& host) {
    if (!host.feed.take_screens_changed()) return;
    for (auto& seat : host.seats.incoming) publish_monitors(host, seat);
}

}  // namespace qz::host
