#include "host/sessions/hands.h"

#include "channel/sentences.h"
#include "host/sessions/notices.h"

namespace qz::host {

void give_input_back(Host& host) {
    const bool before = std::exchange(host.person.taken_back, host.feed.local_input_taken_back());
    if (!host.person.taken_back) return;
    if (!before) tell_client(host, "Специалист 15 секунд только смотрит: мышь и клавиатура ваши");
    for (auto& seat : host.seats.incoming) {
        if (!before && seat.controls())
            tell_guest(seat, "Человек за тем ПК взял мышь и клавиатуру себе. Ваши заработают через 15 секунд");
        if (std::exchange(seat.input_taken_back, true)) continue;
        if (std::exchange(seat.input_locked, false)) seat.path.send_control(proto::control::InputLock{false});
        log_action(seat, "Человек за этим ПК вернул себе мышь и клавиатуру");
    }
    if (!before) host.person.hands_rest_until = Clock::now() + hands_rest;
}

void tell_input_lock(Host& host) {
    for (auto& seat : host.seats.incoming)
        if (host.feed.local_input_unblockable() && std::exchange(seat.input_locked, false))
            seat.path.send_control(proto::control::InputLock{false});
    const bool off = host.feed.local_input_blocked();
    if (std::exchange(host.person.input_off, off) == off) return;
    off ? tell_client(host, sentence::input_off) : tell_client_end(host, sentence::input_on);
    for (auto& seat : host.seats.incoming)
        if (off && seat.input_locked) seat.path.send_control(proto::control::InputLock{true});
}

void release_keys(Host& host) {
    for (auto& seat : host.seats.incoming)
        if (!seat.controls() || seat.silent()) seat.release_input();
}

void let_go_of_unattended_pcs(Host& host) {
    for (auto& seat : host.seats.outgoing) {
        if (!seat.views() || std::ranges::any_of(host.programs, [&](const auto& program) {
                return program->role == Role::Admin && !program->outbox->closed() && program->may_see(seat.user);
            }))
            continue;
        auto grip = std::exchange(seat.grip, {});
        for (const auto& event : grip.held.release()) seat.path.send_surely(proto::Channel::input, proto::pack(event));
        if (grip.screen) seat.path.send_control(proto::control::ScreenBlank{false});
        if (grip.input) seat.path.send_control(proto::control::InputLock{false});
    }
}

}  // namespace qz::host
