// TCP connections carried through a session.
//
// The opening side accepts a local connection and asks the peer to reach a host and port. The peer's side checks
// that target, connects to it, and both relay bytes as numbered messages. A connection whose tunnel did not end well is
// reset: nobody takes a cut stream for a whole one.
//
// Two PCs that both say so (Takes) send Pieces, as many as the road carries (base/flow.h), and again what got lost. To
// an older peer go at most 32 Data at a time, each once: it ends a tunnel in which one is lost, repeated or out of
// order.
//
// Tunnels that this PC opens close each direction by itself (Fin, FinAck). Peers may also open the older kind,
// which either side ends as a whole (Close).
#pragma once
#include <boost/asio/ip/tcp.hpp>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/loop.h"
#include "proto/cipher.h"
#include "proto/tunnel.h"

namespace qz::tunnel {

using proto::TunnelMsg;
using Connection = asio::ip::tcp::socket;

// All tunnels of one session. Lives on the loop thread; when it goes, every connection is cut.
class Tunnels {
public:
    struct Session {
        // Hands a message to the peer; false when there is no room for it now (it is offered again).
        std::function<bool(const TunnelMsg&)> send;
        // A text for the user: why a tunnel was refused or ended early.
        std::function<void(std::string)> notice;
        // Whether messages get lost on the road of the moment.
        std::function<bool()> loses = [] { return true; };
        // Whether the peer can't be reached just now: all limits wait until it can.
        std::function<bool()> away = [] { return false; };
    };
    Tunnels(Loop& loop, Session session) : loop_(loop), session_(std::move(session)) {}
    Tunnels(const Tunnels&) = delete;
    ~Tunnels();

    // What the peer may reach through this PC (see target.h). Nothing at first; what it may not reach any more is cut.
    void allow(std::uint32_t rights);

    // Carries an accepted connection to `host` and `port` at the peer; it may wait until another one has ended. A
    // refusal closes it.
    Result<> open_local(Connection connection, std::string host, std::uint16_t port);

    void on_message(const TunnelMsg& message);

    // Sends what found no room, repeats what was not answered, ends what took too long. For a clock of some 40 ms.
    void tick();

private:
    struct Target {
        std::string host;
        std::uint16_t port = 0;
        bool extended = true;
        bool operator==(const Target&) const = default;
    };
    struct Tunnel;
    using Ref = std::shared_ptr<Tunnel>;
    // How a number ended; late repeats of its messages get the same answer again.
    struct Receipt {
        std::optional<Target> target;
        std::optional<std::uint32_t> fin;
        TunnelMsg reply;
        Instant since = Clock::now();
    };
    struct Waiting {
        Connection connection;
        Target target;
    };

    void on_open(std::uint32_t number, Target target);
    void on_opened(std::uint32_t number, bool extended);
    void on_abort(std::uint32_t number, const std::string& reason);
    void on_takes(const proto::tunnel::Takes& takes);
    void on_piece(const proto::tunnel::Piece& piece);
    void on_data(std::uint32_t number, std::uint32_t seq, const Bytes& bytes);
    void on_ack(std::uint32_t number, std::uint32_t count);
    void on_close(std::uint32_t number);
    void on_fin(std::uint32_t number, std::uint32_t seq);
    void on_fin_ack(std::uint32_t number, std::uint32_t seq);

    void start(const Ref& tunnel);
    std::size_t room(const Tunnel& tunnel) const;
    void read_more(const Ref& tunnel);
    void read_ready();
    bool read(const Ref& tunnel, std::size_t most);
    void send_data(Tunnel& tunnel, std::uint32_t seq, Instant now);
    void send_lost();
    void local_end(const Ref& tunnel);
    void write_more(const Ref& tunnel);
    void shut_when_written(const Ref& tunnel);
    void drain(const Ref& tunnel);
    void finish(const Ref& tunnel);
    void repeat(Tunnel& tunnel);
    void ask_for_ack(Tunnel& tunnel, Instant now);

    void excuse(Clock::duration away);

    enum class End { whole, cut };
    void refuse(const Ref& tunnel);
    void cut(const Ref& tunnel);
    void abort(const Ref& tunnel, std::string_view reason);
    void retire(const Ref& tunnel, End end, TunnelMsg reply, std::optional<std::uint32_t> fin = {});
    Ref add(std::uint32_t number, Target target, Connection connection);
    Ref find(std::uint32_t number) const;
    void keep(std::uint32_t number, Receipt receipt);
    void tell_end_again(std::uint32_t number);
    void forget_receipts();
    void open_waiting();

    void say_takes();
    void send(TunnelMsg message);
    void flush();

    Loop& loop_;
    Session session_;
    std::uint32_t rights_ = 0;
    std::map<std::uint32_t, Ref> tunnels_;
    std::map<std::uint32_t, Receipt> receipts_;
    std::deque<Waiting> waiting_;
    std::deque<TunnelMsg> unsent_;
    Instant ticked_ = Clock::now();
    std::uint32_t next_local_ = 1;
    proto::ReplayWindow opened_;  // numbers that the peer has used: on a direct road a later one may come first

    proto::tunnel::Takes peer_takes_{.tunnels = 8, .ahead = 32};  // an older one, until he says more
    bool in_pieces_ = false;                                      // he has
    bool said_takes_ = false;
    std::deque<Ref> ready_;  // their connections have something to read; they take turns
    Flow flow_;              // of Pieces; for Data it always has room
    Arrivals arrivals_;
    std::shared_ptr<bool> telling_ = std::make_shared<bool>(false);  // what has arrived, in a moment
};

}  // namespace qz::tunnel
