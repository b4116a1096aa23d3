#include "tunnel/tunnels.h"

#include <fmt/format.h>
#include <boost/asio/write.hpp>

#include "base/text.h"
#include "platform/as_user.h"
#include "platform/sessions.h"
#include "tunnel/target.h"

namespace qz::tunnel {

namespace msg = proto::tunnel;

namespace {

constexpr std::uint16_t max_tunnels = 16;  // of one session
constexpr std::size_t max_served = 32;     // those that the peer has just seen end may still stand here
constexpr std::size_t max_waiting = 256;   // connections, until a tunnel ends
constexpr std::size_t max_receipts = 1000;

constexpr std::uint32_t ahead = 1024;  // Data or Pieces of one tunnel beyond the last Ack
constexpr std::size_t each_turn = 8;   // of one tunnel, before the next one has its turn
constexpr std::size_t at_once = 64;    // messages written into a connection

constexpr auto repeat_after = 700ms;  // for messages that wait for an answer
constexpr auto connect_limit = 5s;    // to the target
constexpr auto open_limit = 10s;      // until the peer answers an open, or confirms an answer
constexpr auto quiet_limit = 30s;     // once one direction has closed: without any progress in the other
constexpr auto receipt_life = 60s;
constexpr auto hears_of_end = 1s;             // the peer, as a rule
constexpr std::size_t max_unsent = 1000;      // more than all tunnels need: the peer asks and takes no answer
constexpr std::uint32_t no_seq = 0xffffffff;  // numbers end before it

constexpr auto ask_after = 1s;    // when no Ack has come for all that may be under way
constexpr auto longest_gap = 3s;  // before Data that came too early: an older peer never sends one again
constexpr int confirmations = 3;  // one that gets lost would hold up a connection until the next OpenedX
constexpr auto missing = "пропуск/повтор Data или переполнение окна";

constexpr std::uint32_t nobody = 65534;

// Others on this PC see whose a connection is. A peer's is that of whoever is at the screen, never the system's own: so
// it gets into no ports that another user has forwarded. A service that a person has started has his rights alone.
void open_for_peer(Connection& connection, const asio::ip::tcp& protocol) {
    const auto here = platform::console_session();
    const platform::UserRights rights({.id = here ? here->user.value_or(nobody) : nobody});
    boost::system::error_code again;  // when it is connected
    connection.open(protocol, again);
}

}  // namespace

struct Tunnels::Tunnel {
    std::uint32_t number;
    Target target;
    Connection connection;
    Instant next_repeat;
    std::optional<Instant> deadline;

    enum {
        connecting,
        opening,
        open,
        draining,  // the older kind is ending: written out, then closed
        ended,     // what still runs for it does nothing
    } phase;
    bool confirm_pending = false;  // our OpenedX is not confirmed yet; nothing is read before

    bool reading = false;  // waits for its connection, or for its turn
    struct Sent {
        Bytes bytes;
        Instant last;
    };
    std::deque<Sent> unacked;
    std::uint32_t sent = 0, acked = 0;
    std::optional<std::uint32_t> fin_out;
    bool fin_acked = false;

    std::deque<Bytes> output;
    std::size_t writing = 0;  // of them
    std::uint32_t next_in = 0;
    std::map<std::uint32_t, Bytes> early;  // came before the one that is missing
    std::optional<Instant> gap_since;
    std::optional<std::uint32_t> fin_in;
    bool write_shut = false;

    msg::Ack written() const { return {number, next_in - std::uint32_t(output.size())}; }
    TunnelMsg opened() const {
        return target.extended ? TunnelMsg(msg::OpenedX{number}) : TunnelMsg(msg::Opened{number});
    }
    void limit(Clock::duration time) { deadline = Clock::now() + time; }
    // Data or its acknowledgement moved: a direction that is still open may go on as long as it does.
    void moved() {
        if (fin_out || fin_in || phase == draining) limit(quiet_limit);
    }
};

Tunnels::~Tunnels() {
    waiting_.clear();
    while (!tunnels_.empty()) retire(Ref(tunnels_.begin()->second), End::cut, {});
}

void Tunnels::allow(std::uint32_t rights) {
    if (std::exchange(rights_, rights) == rights) return;
    const auto all = tunnels_;
    for (const auto& [number, tunnel] : all)
        if (!resolve_target(rights, tunnel->target.host, tunnel->target.port))
            abort(tunnel, "владелец ПК запретил его");
}

Result<> Tunnels::open_local(Connection connection, std::string host, std::uint16_t port) {
    if (port == 0 || host.empty() || host.size() > 253) return fail("адрес не подходит");
    if (tunnels_.size() >= peer_takes_.tunnels) {
        if (waiting_.size() >= max_waiting) return fail("слишком много туннелей");
        waiting_.push_back({std::move(connection), {std::move(host), port}});
        return {};
    }
    if (next_local_ == no_seq) return fail("исчерпаны номера туннелей");
    const std::uint32_t number = next_local_++;
    if (find(number) || receipts_.contains(number)) return fail("номер занят");
    say_takes();
    const Ref tunnel = add(number, {std::move(host), port, true}, std::move(connection));
    tunnel->phase = Tunnel::opening;
    tunnel->limit(open_limit);
    repeat(*tunnel);
    return {};
}

void Tunnels::open_waiting() {
    while (!waiting_.empty() && tunnels_.size() < peer_takes_.tunnels) {
        auto [connection, target] = std::move(waiting_.front());
        waiting_.pop_front();
        const auto opened = open_local(std::move(connection), std::move(target.host), target.port);
        if (!opened) session_.notice(opened.error().text);
    }
}

void Tunnels::on_message(const TunnelMsg& message) {
    struct Handler {
        Tunnels& all;
        void operator()(const msg::Open& m) { all.on_open(m.tunnel, {m.host, m.port, false}); }
        void operator()(const msg::OpenX& m) { all.on_open(m.tunnel, {m.host, m.port, true}); }
        void operator()(const msg::Opened& m) { all.on_opened(m.tunnel, false); }
        void operator()(const msg::OpenedX& m) { all.on_opened(m.tunnel, true); }
        void operator()(const msg::Abort& m) { all.on_abort(m.tunnel, m.reason); }
        void operator()(const msg::Data& m) { all.on_data(m.tunnel, m.seq, m.bytes); }
        void operator()(const msg::Ack& m) { all.on_ack(m.tunnel, m.count); }
        void operator()(const msg::Close& m) { all.on_close(m.tunnel); }
        void operator()(const msg::Fin& m) { all.on_fin(m.tunnel, m.seq); }
        void operator()(const msg::FinAck& m) { all.on_fin_ack(m.tunnel, m.seq); }
        void operator()(const msg::Takes& m) { all.on_takes(m); }
        void operator()(const msg::Piece& m) { all.on_piece(m); }
        void operator()(const msg::Arrived& m) {
            all.flow_.arrived(m.numbers, Clock::now());
            all.flush();
            all.send_lost();
            all.read_ready();
        }
    };
    std::visit(Handler{*this}, message);
}

void Tunnels::tick() {
    flush();
    const Instant now = Clock::now();
    if (const auto since = now - std::exchange(ticked_, now); session_.away()) excuse(since);
    flow_.tick(session_.loses(), now);
    send_lost();
    read_ready();
    const auto all = tunnels_;
    for (const auto& [number, tunnel] : all) {
        if (tunnel->deadline && now >= *tunnel->deadline) {
            if (tunnel->phase == Tunnel::connecting)
                refuse(tunnel);
            else
                abort(tunnel, "истёк срок открытия/FIN; peer может не поддерживать extended-режим");
            continue;
        }
        if (tunnel->gap_since && elapsed(*tunnel->gap_since, now) >= (in_pieces_ ? quiet_limit : longest_gap)) {
            abort(tunnel, missing);
            continue;
        }
        ask_for_ack(*tunnel, now);
        if (now >= tunnel->next_repeat && unsent_.empty()) {
            tunnel->next_repeat = now + repeat_after;
            repeat(*tunnel);
        }
        read_more(tunnel);
    }
}

void Tunnels::excuse(Clock::duration away) {
    for (auto& [number, tunnel] : tunnels_) {
        if (tunnel->deadline) *tunnel->deadline += away;
        if (tunnel->gap_since) *tunnel->gap_since += away;
    }
    for (auto& [number, receipt] : receipts_) receipt.since += away;
}

// Opening

void Tunnels::on_open(std::uint32_t number, Target target) {
    auto answer = [&](const char* reason) { send(msg::Abort{number, reason}); };
    forget_receipts();
    if (const Ref tunnel = find(number)) {
        if (tunnel->target != target)
            answer("номер уже связан с другой целью или режимом");
        else if (tunnel->phase == Tunnel::open)
            send(tunnel->opened());
        return;
    }
    if (const auto receipt = receipts_.find(number); receipt != receipts_.end()) {
        if (receipt->second.target != target)
            answer("номер уже завершён для другой цели");
        else
            send(receipt->second.reply);
        return;
    }
    if (!opened_.accept(number)) return answer("номер устарел");
    if (tunnels_.size() >= max_served) return answer("лимит туннелей или квитанций");

    const auto address = resolve_target(rights_, target.host, target.port);
    if (!address) {
        const msg::Abort refusal{number, address.error().text};
        keep(number, {std::move(target), {}, refusal});
        return send(refusal);
    }
    const Ref tunnel = add(number, std::move(target), Connection(loop_));
    tunnel->phase = Tunnel::connecting;
    tunnel->limit(connect_limit);
    open_for_peer(tunnel->connection, address->protocol());
    tunnel->connection.async_connect(*address, [this, tunnel](boost::system::error_code error) {
        if (tunnel->phase == Tunnel::ended) return;
        if (error) return refuse(tunnel);
        send(tunnel->opened());
        start(tunnel);
        tunnel->confirm_pending = tunnel->target.extended;
        if (tunnel->confirm_pending) tunnel->limit(open_limit);
        read_more(tunnel);
    });
}

void Tunnels::on_opened(std::uint32_t number, bool extended) {
    const Ref tunnel = find(number);
    if (!tunnel) return send(msg::Close{number});
    if (tunnel->target.extended != extended) return abort(tunnel, "режим Opened не совпал с запросом");
    for (int i = 0; extended && i < confirmations; ++i) send(msg::Ack{number, 0});
    if (tunnel->phase != Tunnel::opening) return;
    start(tunnel);
    read_more(tunnel);
}

void Tunnels::start(const Ref& tunnel) {
    tunnel->phase = Tunnel::open;
    tunnel->deadline.reset();
    boost::system::error_code ignored;
    tunnel->connection.set_option(asio::ip::tcp::no_delay(true), ignored);
}

void Tunnels::on_abort(std::uint32_t number, const std::string& reason) {
    const Ref tunnel = find(number);
    if (!tunnel || tunnel->phase != Tunnel::opening) return;
    retire(tunnel, End::cut, msg::Close{number});
    // He speaks of his PC as "this" one.
    session_.notice(fmt::format("тот ПК ответил «{}»", without_controls(reason, " ")));
}

// From the connection to the peer

std::size_t Tunnels::room(const Tunnel& tunnel) const {
    if (tunnel.phase != Tunnel::open || tunnel.confirm_pending || tunnel.fin_out) return 0;
    return peer_takes_.ahead - std::min(tunnel.sent - tunnel.acked, peer_takes_.ahead);
}

void Tunnels::read_more(const Ref& tunnel) {
    if (tunnel->reading || !room(*tunnel)) return;
    tunnel->reading = true;
    tunnel->connection.async_wait(Connection::wait_read, [this, tunnel](auto) {
        if (tunnel->phase == Tunnel::ended) return;
        ready_.push_back(tunnel);
        read_ready();
    });
}

// Not more than can leave: what waits in the connection holds up its program, and nobody else.
void Tunnels::read_ready() {
    while (!ready_.empty() && unsent_.empty() && flow_.room()) {
        const Ref tunnel = ready_.front();
        ready_.pop_front();
        const auto most = std::min({room(*tunnel), flow_.room(), each_turn});
        if (most && read(tunnel, most)) {
            ready_.push_back(tunnel);
        } else {
            tunnel->reading = false;
            read_more(tunnel);
        }
    }
}

// Whether there may be more.
bool Tunnels::read(const Ref& tunnel, std::size_t most) {
    const auto size = in_pieces_ ? msg::piece_size : msg::data_size;
    ByteArray<each_turn * msg::piece_size> input;
    boost::system::error_code error;
    tunnel->connection.non_blocking(true, error);
    const auto got = tunnel->connection.read_some(asio::buffer(input, most * size), error);
    if (error == asio::error::would_block) return false;
    if (error == asio::error::eof) return local_end(tunnel), false;
    if (error) return cut(tunnel), false;
    for (ByteView rest(input.data(), got); !rest.empty(); rest = rest.subspan(std::min(size, rest.size()))) {
        if (tunnel->sent == no_seq) return abort(tunnel, "исчерпаны номера Data"), false;
        const auto part = rest.first(std::min(size, rest.size()));
        const auto now = Clock::now();
        tunnel->unacked.push_back({{part.begin(), part.end()}, now});
        send_data(*tunnel, tunnel->sent++, now);
    }
    return got == most * size;
}

void Tunnels::send_data(Tunnel& tunnel, std::uint32_t seq, Instant now) {
    auto& data = tunnel.unacked[seq - tunnel.acked];
    data.last = now;
    if (in_pieces_)
        send(msg::Piece{flow_.sent({tunnel.number, seq}, now), tunnel.number, seq, data.bytes});
    else
        send(msg::Data{tunnel.number, seq, data.bytes});
}

void Tunnels::send_lost() {
    while (unsent_.empty() && flow_.room()) {
        const auto lost = flow_.next_lost();
        if (!lost) return;
        const Ref tunnel = find(lost->of);
        if (tunnel && lost->seq - tunnel->acked < tunnel->unacked.size()) send_data(*tunnel, lost->seq, Clock::now());
    }
}

void Tunnels::local_end(const Ref& tunnel) {
    if (!tunnel->target.extended) {
        send(msg::Close{tunnel->number});
        return drain(tunnel);
    }
    tunnel->fin_out = tunnel->sent;
    tunnel->moved();
    send(msg::Fin{tunnel->number, tunnel->sent});
}

void Tunnels::on_ack(std::uint32_t number, std::uint32_t count) {
    const Ref tunnel = find(number);
    if (!tunnel || tunnel->phase != Tunnel::open) return;
    if (tunnel->confirm_pending && count == 0) {
        tunnel->confirm_pending = false;
        tunnel->deadline.reset();
        tunnel->moved();
    }
    count = std::min(count, tunnel->sent);
    if (count > tunnel->acked) {
        tunnel->unacked.erase(tunnel->unacked.begin(), tunnel->unacked.begin() + (count - tunnel->acked));
        tunnel->acked = count;
        tunnel->moved();
    }
    read_more(tunnel);
    read_ready();
}

void Tunnels::on_takes(const msg::Takes& takes) {
    say_takes();
    if (std::exchange(in_pieces_, true)) return;
    peer_takes_ = {std::min<std::uint16_t>(takes.tunnels, max_tunnels), std::min(takes.ahead, ahead)};
    // Nobody else would send again what had left as Data.
    for (const auto& [number, tunnel] : tunnels_)
        for (std::size_t i = 0; i < tunnel->unacked.size(); ++i)
            flow_.send_again({number, tunnel->acked + std::uint32_t(i)});
    send_lost();
    open_waiting();
}

void Tunnels::on_fin_ack(std::uint32_t number, std::uint32_t seq) {
    const Ref tunnel = find(number);
    if (!tunnel || tunnel->fin_out != seq) return;
    tunnel->fin_acked = true;
    finish(tunnel);
}

// From the peer to the connection

void Tunnels::on_piece(const msg::Piece& piece) {
    arrivals_.note(piece.number);
    // All that came at once is told at once.
    if (!std::exchange(*telling_, true))
        asio::post(loop_, [this, telling = std::weak_ptr(telling_)] {
            const auto here = telling.lock();
            if (!here) return;
            *here = false;
            send(msg::Arrived{arrivals_.numbers()});
        });
    on_data(piece.tunnel, piece.seq, piece.bytes);
}

void Tunnels::on_data(std::uint32_t number, std::uint32_t seq, const Bytes& bytes) {
    const Ref tunnel = find(number);
    if (!tunnel) return tell_end_again(number);
    if (tunnel->phase != Tunnel::open || seq == no_seq || (tunnel->fin_in && seq >= *tunnel->fin_in))
        return abort(tunnel, missing);
    if (seq < tunnel->next_in) return send(tunnel->written());
    if (seq - tunnel->written().count > ahead) return abort(tunnel, missing);
    tunnel->early.emplace(seq, bytes);
    auto& early = tunnel->early;
    const bool in_turn = seq == tunnel->next_in;
    for (auto next = early.begin(); next != early.end() && next->first == tunnel->next_in; next = early.erase(next)) {
        tunnel->output.push_back(std::move(next->second));
        ++tunnel->next_in;
    }
    if (early.empty())
        tunnel->gap_since.reset();
    else if (in_turn || !tunnel->gap_since)
        tunnel->gap_since = Clock::now();
    if (!in_turn) return;
    tunnel->moved();
    write_more(tunnel);
}

void Tunnels::write_more(const Ref& tunnel) {
    if (tunnel->writing) return;
    if (tunnel->output.empty()) return shut_when_written(tunnel);
    // An older peer waits for each Ack: one that gets lost must not speak for many.
    tunnel->writing = in_pieces_ ? std::min(tunnel->output.size(), at_once) : 1;
    std::vector<asio::const_buffer> buffers;
    for (std::size_t i = 0; i < tunnel->writing; ++i) buffers.push_back(asio::buffer(tunnel->output[i]));
    asio::async_write(tunnel->connection, buffers, [this, tunnel](auto error, std::size_t) {
        if (tunnel->phase == Tunnel::ended) return;
        if (error) return cut(tunnel);
        auto& output = tunnel->output;
        output.erase(output.begin(), output.begin() + std::ptrdiff_t(std::exchange(tunnel->writing, 0)));
        tunnel->moved();
        send(tunnel->written());
        write_more(tunnel);
    });
}

void Tunnels::on_fin(std::uint32_t number, std::uint32_t seq) {
    if (const auto receipt = receipts_.find(number); receipt != receipts_.end()) {
        if (receipt->second.fin == seq) return send(msg::FinAck{number, seq});
        return send(msg::Close{number});
    }
    const Ref tunnel = find(number);
    if (!tunnel) return send(msg::Close{number});
    if (tunnel->phase != Tunnel::open) return abort(tunnel, "FIN до Opened");
    // A Fin may overtake the last Data.
    if (!tunnel->target.extended || seq < tunnel->next_in || seq - tunnel->next_in > ahead ||
        (tunnel->fin_in && tunnel->fin_in != seq))
        return abort(tunnel, "FIN не соответствует префиксу Data/режиму");
    if (tunnel->write_shut) return send(msg::FinAck{number, seq});
    if (!tunnel->fin_in) {
        tunnel->fin_in = seq;
        tunnel->moved();
    }
    write_more(tunnel);
}

void Tunnels::shut_when_written(const Ref& tunnel) {
    const bool draining = tunnel->phase == Tunnel::draining;
    if (tunnel->write_shut || (!draining && tunnel->fin_in != tunnel->next_in)) return;
    boost::system::error_code error;
    tunnel->connection.shutdown(Connection::shutdown_send, error);
    if (error && error != asio::error::not_connected) return abort(tunnel, "ошибка TCP shutdown");
    tunnel->write_shut = true;
    if (draining) return retire(tunnel, End::whole, msg::Close{tunnel->number});
    send(msg::FinAck{tunnel->number, *tunnel->fin_in});
    finish(tunnel);
}

// Ending

void Tunnels::on_close(std::uint32_t number) {
    if (const Ref tunnel = find(number)) {
        if (!tunnel->early.empty()) return abort(tunnel, missing);  // must not look whole
        if (tunnel->phase == Tunnel::draining) return;              // both sides have ended it at once
        if (tunnel->phase == Tunnel::open && !tunnel->target.extended) return drain(tunnel);
        return retire(tunnel, End::cut, msg::Close{number});
    }
    opened_.accept(number);
    if (!receipts_.contains(number)) keep(number, {{}, {}, msg::Close{number}});
}

void Tunnels::drain(const Ref& tunnel) {
    tunnel->phase = Tunnel::draining;
    tunnel->moved();
    write_more(tunnel);
}

void Tunnels::finish(const Ref& tunnel) {
    if (tunnel->fin_acked && tunnel->write_shut)
        retire(tunnel, End::whole, msg::FinAck{tunnel->number, *tunnel->fin_in}, tunnel->fin_in);
}

// The target could not be reached.
void Tunnels::refuse(const Ref& tunnel) {
    const msg::Abort refusal{tunnel->number, "соединение не удалось"};
    retire(tunnel, End::cut, refusal);
    send(refusal);
}

// The program here has gone: people close a page while it loads all day.
void Tunnels::cut(const Ref& tunnel) {
    retire(tunnel, End::cut, msg::Close{tunnel->number});
    send(msg::Close{tunnel->number});
}

void Tunnels::abort(const Ref& tunnel, std::string_view reason) {
    const std::uint32_t number = tunnel->number;
    cut(tunnel);
    session_.notice(fmt::format("Туннель {} закрыт: {}", number, reason));
}

void Tunnels::retire(const Ref& tunnel, End end, TunnelMsg reply, std::optional<std::uint32_t> fin) {
    boost::system::error_code ignored;
    if (end == End::cut) tunnel->connection.set_option(asio::socket_base::linger(true, 0), ignored);
    tunnel->connection.close(ignored);
    tunnel->phase = Tunnel::ended;
    keep(tunnel->number, {tunnel->target, fin, std::move(reply)});
    tunnels_.erase(tunnel->number);
    open_waiting();
}

Tunnels::Ref Tunnels::add(std::uint32_t number, Target target, Connection connection) {
    return tunnels_[number] =
               std::make_shared<Tunnel>(number, std::move(target), std::move(connection), Clock::now() + repeat_after);
}

Tunnels::Ref Tunnels::find(std::uint32_t number) const {
    const auto found = tunnels_.find(number);
    return found == tunnels_.end() ? nullptr : found->second;
}

void Tunnels::keep(std::uint32_t number, Receipt receipt) {
    forget_receipts();
    if (receipts_.size() >= max_receipts)
        receipts_.erase(std::ranges::min_element(receipts_, {}, [](const auto& entry) { return entry.second.since; }));
    receipts_[number] = std::move(receipt);
}

// Who still sends after a while has not heard of it. On a fast road all copies may have come too late.
void Tunnels::tell_end_again(std::uint32_t number) {
    const auto receipt = receipts_.find(number);
    if (receipt == receipts_.end() || elapsed(receipt->second.since) < hears_of_end) return;
    receipt->second.since = Clock::now();
    send(receipt->second.reply);
}

void Tunnels::forget_receipts() {
    std::erase_if(receipts_,
                  [now = Clock::now()](const auto& entry) { return elapsed(entry.second.since, now) >= receipt_life; });
}

// Sending

// The message of this tunnel that waits for an answer, if there is one.
void Tunnels::repeat(Tunnel& tunnel) {
    if (tunnel.phase == Tunnel::opening)
        send(msg::OpenX{tunnel.number, tunnel.target.host, tunnel.target.port});
    else if (tunnel.confirm_pending)
        send(tunnel.opened());
    else if (tunnel.fin_out && !tunnel.fin_acked)
        send(msg::Fin{tunnel.number, *tunnel.fin_out});
}

// The last Ack may have got lost: a Piece that comes twice is answered with another.
void Tunnels::ask_for_ack(Tunnel& tunnel, Instant now) {
    if (in_pieces_ && tunnel.unacked.size() >= peer_takes_.ahead &&
        elapsed(tunnel.unacked.front().last, now) >= ask_after)
        send_data(tunnel, tunnel.acked, now);
}

void Tunnels::say_takes() {
    if (!std::exchange(said_takes_, true)) send(msg::Takes{max_tunnels, ahead});
}

void Tunnels::send(TunnelMsg message) {
    if (unsent_.size() >= max_unsent) return;
    unsent_.push_back(std::move(message));
    flush();
}

void Tunnels::flush() {
    while (!unsent_.empty() && session_.send(unsent_.front())) unsent_.pop_front();
}

}  // namespace qz::tunnel
