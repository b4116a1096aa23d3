#include "host/sessions/session_lists.h"

#include "base/text.h"
#include "host/sessions/access.h"
#include "host/sessions/chat.h"
#include "proto/pc_number.h"

namespace qz::host {

namespace {

constexpr std::size_t longest_name = 40;

bool wants_sessions(const Eye& eye) { return eye.role == Role::Admin && eye.watch_sessions; }
bool wants_requests(const Eye& eye) { return eye.role == Role::Admin && eye.consent; }

// Sends `list` to those that want it and have another one; programs that are gone leave.
template <class List>
void sync(Eyes& eyes, bool (*wants)(const Eye&), std::optional<List> Eye::* sent, const List& list, auto send) {
    std::erase_if(eyes, [&](const auto& eye) {
        if (!wants(*eye)) return false;
        if ((*eye).*sent == list) return eye->outbox->closed();
        if (!send(*eye)) return true;
        (*eye).*sent = list;
        return false;
    });
}

std::string_view next_line(std::string_view& text) {
    const auto end = text.find('\n');
    auto line = text.substr(0, end);
    text = end == text.npos ? std::string_view() : text.substr(end + 1);
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

}  // namespace

void sync_incoming_sessions(Host& host) {
    if (std::ranges::none_of(host.eyes, [](const auto& eye) { return wants_sessions(*eye); })) return;
    std::vector<event::IncomingSessionInfo> list;
    for (const auto& seat : host.seats.incoming)
        if (auto info = seat ? active_incoming_info(*seat) : std::nullopt) list.push_back(std::move(*info));
    sync(host.eyes, wants_sessions, &Eye::sent_sessions, list, [&](Eye& eye) {
        if (!eye.send(event::IncomingSessions{list})) return false;
        for (const auto& seat : host.seats.incoming)
            if (seat && active_incoming_info(*seat) && !seat->chat.history.empty()) eye.send(chat_history(*seat));
        return true;
    });
}

void sync_incoming_requests(Host& host) {
    if (std::ranges::none_of(host.eyes, [](const auto& eye) { return wants_requests(*eye); })) return;
    std::vector<proto::AddressRow> rows;
    for (const auto& seat : host.seats.incoming)
        if (seat && pending_consent(*seat)) rows.push_back({seat->session, seat->access.request_text});
    sync(host.eyes, wants_requests, &Eye::sent_requests, rows,
         [&](Eye& eye) { return eye.send(event::WaitingRequests{rows}); });
}

std::optional<event::IncomingSessionInfo> active_incoming_info(const Seat& seat) {
    const auto& access = seat.access;
    if (!access.admitted || access.closing) return std::nullopt;
    auto peer = seat.lan ? seat.lan->peer.address().to_string() : specialist_number(access.request_text);
    if (peer.empty()) {
        std::string_view requester = access.requester;
        for (const std::string_view prefix : {"id:", "lan:"})
            if (requester.starts_with(prefix)) {
                requester.remove_prefix(prefix.size());
                break;
            }
        peer = requester;
    }
    return event::IncomingSessionInfo{
        .session = seat.session,
        .name = trim(seat.peer_name).empty() ? "Специалист" : seat.peer_name,
        .peer = std::move(peer),
        .connected = seat.serves_peer(),
        .rights = access.rights,
        .lan = seat.lan.has_value(),
    };
}

std::string specialist_number(std::string_view text) {
    while (!text.empty() && !next_line(text).starts_with("Подключается ")) {
    }
    while (!text.empty())
        if (auto number = proto::digits9(next_line(text))) return std::move(*number);
    return {};
}

std::string specialist_name(std::string_view claimed) {
    const auto shown = without_controls(claimed);
    return std::string(trim(first_chars(shown, longest_name)));
}

std::string claimed_specialist_name(std::string_view text) { return specialist_name(trim(next_line(text))); }

std::vector<WaitingQuestion> waiting_asks(const Seats& seats, std::string_view left_out) {
    std::vector<WaitingQuestion> waiting;
    for (std::size_t i = 0; i < seats.incoming.size(); ++i)
        if (const auto& seat = seats.incoming[i]; seat && seat->access.awaiting_consent && seat->session != left_out)
            waiting.push_back({i, seat->access.requester});
    return waiting;
}

}  // namespace qz::host
