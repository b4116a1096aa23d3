// Chat lines that the people at this PC write.
#include "host/sessions/chat.h"
#include "host/commands/commands.h"

namespace qz::host {

Result<> run(Host& host, const HostCmd& from, command::ChatSend& wish) {
    Result<> taken = fail("");  // by one of them
    const auto send = [&](Seat& seat) {
        if (const auto sent = chat_send(host, seat, wish.text); !taken) taken = sent;
    };
    if (from.role == Role::Client) {
        for (auto& seat : host.seats.incoming)
            if (seat.let_in()) send(seat);
    } else if (auto* seat = seat_of(host, from)) {
        send(*seat);
    }
    return taken;
}

void run(Host& host, const HostCmd&, command::ChatSendTo& wish) {
    if (auto* seat = host.seats.incoming.by_id(wish.target); seat && seat->let_in()) chat_send(host, *seat, wish.text);
}

}  // namespace qz::host
