// Chat lines that the people at this PC write.
#include "host/sessions/chat.h"
#include "base/text.h"
#include "host/commands/commands.h"

namespace qz::host {

namespace {

// What is sent of a text; may be empty.
std::string_view line_of(std::string_view text) { return first_chars(trim(text), 400); }

}  // namespace

void run(Host& host, const HostCmd& from, command::ChatSend& wish) {
    const auto line = line_of(wish.text);
    if (line.empty()) return;
    if (from.role == WindowRole::Admin) {
        if (auto* seat = seat_of(host, from)) chat_send(host, *seat, line);
        return;
    }
    for (const auto& seat : host.seats.incoming)
        if (seat && seat->let_in()) chat_send(host, *seat, line);
}

void run(Host& host, const HostCmd&, command::ChatSendTo& wish) {
    const auto line = line_of(wish.text);
    for (const auto& seat : host.seats.incoming)
        if (!line.empty() && seat && seat->session == wish.target && seat->let_in()) chat_send(host, *seat, line);
}

}  // namespace qz::host
