// Chat lines that the people at this PC write.
#include "host/sessions/chat.h"
#include "host/commands/commands.h"

namespace qz::host {

Result<> run(Host& host, const HostCmd& from, command::ChatSend& wish) {
    if (from.role == Role::Admin) {
        auto* seat = seat_of(host, from);
        return seat ? chat_send(host, *seat, wish.text) : fail("");
    }
    Result<> taken = fail("");  // by one of them
    for (auto& seat : host.seats.incoming)
        if (seat.let_in())
            if (auto sent = chat_send(host, seat, wish.text); !taken) taken = std::move(sent);
    return taken;
}

void run(Host& host, const HostCmd&, command::ChatSendTo& wish) {
    if (auto* seat = host.seats.incoming.by_id(wish.target); seat && seat->let_in()) chat_send(host, *seat, wish.text);
}

}  // namespace qz::host
