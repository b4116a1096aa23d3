// Chat lines that the people at this PC write.
#include "host/sessions/chat.h"
#include "host/commands/commands.h"

namespace qz::host {

void run(Host& host, const HostCmd& from, command::ChatSend& wish) {
    if (from.role == Role::Admin) {
        if (auto* seat = seat_of(host, from)) chat_send(host, *seat, wish.text);
        return;
    }
    for (auto& seat : host.seats.incoming)
        if (seat.let_in()) chat_send(host, seat, wish.text);
}

void run(Host& host, const HostCmd&, command::ChatSendTo& wish) {
    if (auto* seat = host.seats.incoming.by_id(wish.target); seat && seat->let_in()) chat_send(host, *seat, wish.text);
}

}  // namespace qz::host
