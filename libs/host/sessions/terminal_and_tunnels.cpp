#include "host/sessions/terminal_and_tunnels.h"

#include "host/sessions/notices.h"

namespace qz::host {

namespace {

void show_terminal(Host& host, const Seat& seat, const terminal::Messages& messages) {
    for (const auto& message : messages)
        fanout_admin(host.programs, seat.user, event::TerminalOutput{seat.session, message});
}

}  // namespace

void on_terminal(Host& host, Seat& seat, const proto::terminal::Message& message) {
    if (!proto::terminal::is_request(message)) return show_terminal(host, seat, seat.printout.receive(message));
    const auto answers = seat.terminal.receive(message);
    // Only while the person's consent would do something.
    if (const auto* open = std::get_if<proto::terminal::Open>(&message); open && seat.terminal.question() == open->id)
        fanout_client(host.programs, event::TerminalAsk{seat.session, open->id});
    send_terminal(seat, answers);
}

void send_terminal(Seat& seat, const terminal::Messages& answers) {
    for (const auto& answer : answers) {
        const proto::ControlMessage message = proto::control::Terminal{answer};
        if (std::holds_alternative<proto::terminal::Output>(answer))
            seat.path.send_repeatedly(proto::Channel::control, proto::pack(message));
        else
            seat.path.send_control(message);
    }
}

void on_tunnel(Host& host, Seat& seat, const proto::TunnelMsg& message) {
    auto& tunnels = tunnels_of(host, seat);
    if (seat.hosts()) tunnels.allow(seat.guest.rights_in_use());
    tunnels.on_message(message);
}

tunnel::Tunnels& tunnels_of(Host& host, Seat& seat) {
    if (!seat.tunnels)
        seat.tunnels.emplace(host.loop, tunnel::Tunnels::Session{
                                            .send =
                                                [&seat](const proto::TunnelMsg& message) {
                                                    const auto payload = proto::pack_tunnel(message);
                                                    if (!payload || !seat.path.bulk_room()) return false;
                                                    // Nobody asks for these again: the other connection would stay
                                                    // open for good, or slow.
                                                    if (std::holds_alternative<proto::tunnel::Close>(message) ||
                                                        std::holds_alternative<proto::tunnel::Takes>(message))
                                                        return seat.path.send_surely(proto::Channel::tunnel, *payload);
                                                    return seat.path.send_channel(proto::Channel::tunnel, *payload);
                                                },
                                            .notice =
                                                [&host, &seat](const std::string& text) {
                                                    if (!seat.hosts())
                                                        notify_admin(host, seat.user, fmt::format("Туннель: {}", text));
                                                },
                                            .loses = [&seat] { return seat.path.loses(); },
                                            .away = [&seat] { return seat.away(); },
                                        });
    return *seat.tunnels;
}

void tick_terminal_and_tunnels(Host& host, Seat& seat) {
    send_terminal(seat, seat.terminal.tick(seat.path.repeated_room()));
    show_terminal(host, seat, seat.printout.tick(elapsed(seat.path.heard()) < 1s));
    if (seat.tunnels) seat.tunnels->tick();
}

}  // namespace qz::host
