#include "host/sessions/chat.h"

#include "base/text.h"
#include "diag/log.h"
#include "platform/identity.h"
#include "platform/sessions.h"
#include "proto/chat.h"

namespace qz::host {

namespace {

using proto::Channel;

constexpr std::uint32_t window = 64;      // numbers ahead of the last line that came in order
constexpr std::size_t most_waiting = 64;  // lines, and texts remembered
constexpr std::size_t longest_history = 200;
constexpr auto same_line = 10s;  // the second form of a line comes right after the first
constexpr auto repeat_pause = 700ms;
constexpr auto gives_up = 63s;
constexpr int most_sends = 90;

// Adds the line to the history and shows it.
void show(Host& host, Seat& seat, bool mine, std::string_view text) {
    auto& history = seat.chat.history;
    const auto at_screen = seat.serves_peer() ? platform::console_session() : std::nullopt;
    history.push_back({mine, std::string(text), at_screen ? at_screen->user : seat.user});
    if (history.size() > longest_history) history.pop_front();

    const event::Chat line{seat.session, mine ? "" : seat.peer_name, mine, std::string(text)};
    if (!seat.serves_peer()) return fanout_admin(host.programs, seat.user, line);
    // A specialist's program with which the person here watches the sessions takes the place of the window. That one
    // still hears of its own lines: until then it takes them for unsent.
    bool watched = false;
    std::erase_if(host.programs, [&](const auto& program) {
        if (program->role != Role::Admin || !program->watch_sessions || !program->at_screen) return false;
        watched = true;
        return !program->send(line);
    });
    if (!watched || mine) fanout_client(host.programs, line);
}

// Whether this is the other form of a line that was shown already. It is, once.
bool seen(std::deque<ChatBox::Seen>& recent, std::string_view text) {
    while (!recent.empty() && elapsed(recent.front().at) > same_line) recent.pop_front();
    const auto found = std::ranges::find(recent, text, &ChatBox::Seen::text);
    if (found == recent.end()) return false;
    recent.erase(found);
    return true;
}

void remember(std::deque<ChatBox::Seen>& recent, std::string_view text) {
    recent.push_back({std::string(text), Clock::now()});
    if (recent.size() > most_waiting) recent.pop_front();
}

void give_up(Host& host, Seat& seat, std::string_view reason) {
    auto& chat = seat.chat;
    tell_writer(host, seat.serves_peer(), seat,
                fmt::format("Досылка окончательно прекращена ({}). Доставка сообщений [{}] не подтверждена; получатель "
                            "мог их видеть. Для продолжения переписки нужен новый сеанс.",
                            reason, chat.unconfirmed()));
    chat.stopped = true;
    chat.outgoing.clear();
}

// Registers a numbered line; true when it is new.
bool accept(ChatBox& chat, std::uint32_t number) {
    if (number <= chat.received_base || !chat.received.insert(number).second) return false;
    while (chat.received.erase(chat.received_base + 1)) ++chat.received_base;
    return true;
}

void receive_numbered(Host& host, Seat& seat, const proto::ChatPacket& packet) {
    auto& chat = seat.chat;
    if (packet.received <= chat.next_number)
        std::erase_if(chat.outgoing, [&](const auto& line) { return line.number <= packet.received; });
    if (packet.line == 0) return;
    if (packet.line > chat.received_base && packet.line - chat.received_base > window) {
        if (!chat.stopped) give_up(host, seat, "номер сообщения вышел за окно приёма");
        return;
    }
    const bool is_new = accept(chat, packet.line);
    seat.path.send_channel(Channel::chat, proto::chat2_packet(0, chat.received_base, {}));
    const auto text = proto::bounded_chars(packet.text);
    if (!is_new || text.empty() || seen(chat.recent_v1, text)) return;
    remember(chat.recent_v2, text);
    show(host, seat, false, text);
}

}  // namespace

Result<> chat_send(Host& host, Seat& seat, std::string_view typed) {
    const auto text = proto::bounded_chars(typed);
    if (text.empty()) return {};
    auto& chat = seat.chat;
    const auto refuse = [&](std::string_view reason) {
        auto why = fmt::format("Строка не принята: {}", reason);
        tell_writer(host, seat.serves_peer(), seat, why);
        return fail(std::move(why));
    };
    chat.writer_is_client = seat.serves_peer();
    if (!seat.usable()) return refuse("путь сеанса ещё не готов");
    if (seat.outside()) return refuse("на том ПК ещё не принят пароль доступа");
    if (chat.stopped || chat.outgoing.size() == most_waiting)
        return refuse("переписка остановлена или очередь заполнена");
    if (chat.next_number == UINT32_MAX) return refuse("исчерпаны номера, нужен новый сеанс");

    const auto now = Clock::now();
    chat.outgoing.push_back({++chat.next_number, std::string(text), now, now, 1});
    seat.path.send_channel(Channel::chat, proto::chat_line(text));
    seat.path.send_channel(Channel::chat, proto::chat2_packet(chat.next_number, chat.received_base, text));
    show(host, seat, true, text);
    return {};
}

void chat_receive(Host& host, Seat& seat, ByteView payload) {
    if (const auto packet = proto::unpack_chat2(payload)) return receive_numbered(host, seat, *packet);
    const auto text = proto::unpack_chat(payload);
    if (!text || seen(seat.chat.recent_v2, *text)) return;
    remember(seat.chat.recent_v1, *text);
    show(host, seat, false, *text);
}

void chat_retry(Host& host, Seat& seat) {
    auto& chat = seat.chat;
    if (chat.outgoing.empty()) {
        chat.looked = Clock::now();
        return;
    }
    chat.writer_is_client = seat.serves_peer();
    if (seat.over) return give_up(host, seat, "сеанс отключается, окончательная доставка неизвестна");
    const auto now = Clock::now();
    const auto since = elapsed(std::exchange(chat.looked, now), now);
    if (!seat.reachable() || seat.silent()) {  // the other PC may sleep: the time doesn't count
        for (auto& line : chat.outgoing) line.first_sent += since;
        return;
    }
    const auto hopeless = [&](const auto& line) {
        return elapsed(line.first_sent, now) >= gives_up || line.sends >= most_sends;
    };
    if (std::ranges::any_of(chat.outgoing, hopeless)) return give_up(host, seat, "истёк срок или исчерпаны попытки");
    for (auto& line : chat.outgoing) {
        if (elapsed(line.last_sent, now) < repeat_pause) continue;
        line.last_sent = now;
        ++line.sends;
        seat.path.send_channel(Channel::chat, proto::chat2_packet(line.number, chat.received_base, line.text));
    }
}

void show_chat(Program& program, const Seat& seat) {
    event::ChatHistory history{seat.session, seat.peer_name, {}};
    for (const auto& line : seat.chat.history)
        if (program.may_see(line.person) || platform::is_our_equal(program.user))
            history.lines.push_back({line.mine, line.text});
    if (!history.lines.empty()) program.send(history);
}

}  // namespace qz::host
