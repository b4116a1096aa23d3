/*
 * Moves datagrams between one UDP port and the QUIC connections that share it. When the port is
 * readable, packets are drained in bounded batches and handed over by their destination connection
 * id, looked up in routes_. On a server an unknown id either starts a connection or is answered
 * with a stateless reset; a client gives the packet to the connection it has. Outgoing packets
 * pass through send, which notes a full port and wakes the connections when there is room. Once
 * shut has closed the port, the receive loop does not start again.
 */
#include "link/quic_socket.h"

#include <gnutls/crypto.h>

namespace qz::quic {
namespace {

constexpr int socket_buffer = 4 << 20;
constexpr int datagrams_at_once = 64;  // before others get their turn
constexpr std::size_t reset_size = 41;

}  // namespace

Result<std::shared_ptr<Socket>> Socket::open(Loop& loop, const Address& at, Credentials identity,
                                             const Key32& reset_key) {
    // Shared ownership must exist before listen runs, because that calls weak_from_this.
    std::shared_ptr<Socket> socket(new Socket(loop, std::move(identity), reset_key));
    auto& udp = socket->udp_;
    boost::system::error_code error, ignored;
    udp.open(at.protocol(), error);
    if (!error) udp.bind(at, error);
    // Read after bind, so that a requested port 0 turns into the port really assigned.
    if (!error) socket->local = udp.local_endpoint(error);
    // receive_all relies on this: its loop ends on would_block instead of waiting.
    if (!error) udp.non_blocking(true, error);
    if (error) return fail(error.message(), error.value());
    udp.set_option(asio::socket_base::receive_buffer_size(socket_buffer), ignored);
    udp.set_option(asio::socket_base::send_buffer_size(socket_buffer), ignored);
    socket->listen();
    return socket;
}

void Socket::listen() {
    udp_.async_wait(asio::socket_base::wait_read, [weak = weak_from_this()](boost::system::error_code error) {
        const auto self = weak.lock();
        if (!self || error == asio::error::operation_aborted) return;
        self->receive_all();
        // A packet just handled may have led to shut, so the port is checked again before the next
        // wait.
        if (self->is_open()) self->listen();
    });
}

void Socket::receive_all() {
    std::array<std::uint8_t, 65536> packet;
    for (int count = 0; count < datagrams_at_once && is_open(); ++count) {
        Address from;
        boost::system::error_code error;
        const auto size = udp_.receive_from(asio::buffer(packet), from, 0, error);
        if (error == asio::error::would_block) return;
        // A failed receive still counts towards the batch, so repeated errors cannot keep the loop
        // busy.
        if (!error) receive({packet.data(), size}, from);
    }
}

void Socket::receive(ByteView packet, const Address& from) {
    ngtcp2_version_cid header;
    // Short headers do not carry the length of their id, so it has to be given as id_size.
    if (packet.empty() || ngtcp2_pkt_decode_version_cid(&header, packet.data(), packet.size(), id_size) != 0) return;
    const auto known = routes_.find({reinterpret_cast<const char*>(header.dcid), header.dcidlen});
    if (known != routes_.end()) {
        // This copy keeps the connection alive even if handling the packet removes its route.
        const auto core = known->second;
        return core->receive(packet, from);
    }
    if (!identity_) {
        // A server that has forgotten the connection says so under an id of its own making.
        if (routes_.empty()) return;
        const auto core = routes_.begin()->second;
        return core->receive(packet, from);
    }
    ngtcp2_pkt_hd initial;
    const int accepted = ngtcp2_accept(&initial, packet.data(), packet.size());
    // Short headers decode as version 0 and belong to a connection begun earlier, hence a reset;
    // other unacceptable packets are dropped.
    if (accepted != 0 && header.version == 0) return reset_unknown(header, packet.size(), from);
    if (accepted != 0) return;
    if (auto core = Core::from_client(*this, initial, from, identity_)) (*core)->receive(packet, from);
}

// The token depends only on the key and the id, so a later run with the same key can repeat it.
// Without an identity, or on failure, it is random.
void Socket::make_reset_token(const ngtcp2_cid& id, std::uint8_t* token) const {
    const auto& key = reset_key_.reveal();
    if (!identity_ || ngtcp2_crypto_generate_stateless_reset_token(token, key.data(), key.size(), &id) != 0)
        gnutls_rnd(GNUTLS_RND_RANDOM, token, NGTCP2_STATELESS_RESET_TOKENLEN);
}

void Socket::reset_unknown(const ngtcp2_version_cid& header, std::size_t packet_size, const Address& from) {
    if (packet_size <= reset_size) return;  // or two servers would go on answering each other
    ngtcp2_cid id;
    ngtcp2_cid_init(&id, header.dcid, header.dcidlen);
    std::array<std::uint8_t, NGTCP2_STATELESS_RESET_TOKENLEN> token;
    make_reset_token(id, token.data());
    std::array<std::uint8_t, reset_size> noise, reset;
    gnutls_rnd(GNUTLS_RND_NONCE, noise.data(), noise.size());
    // 41 bytes less the 16 of the token leave 25 random ones in front of it.
    const auto size = ngtcp2_pkt_write_stateless_reset(reset.data(), reset.size(), token.data(), noise.data(),
                                                       noise.size() - token.size());
    if (size > 0) send(ByteView(reset).first(std::size_t(size)), from);
}

bool Socket::send(ByteView packet, const Address& to) {
    boost::system::error_code error;
    udp_.send_to(asio::buffer(packet.data(), packet.size()), to, 0, error);
    if (error != asio::error::would_block) return true;  // any other failure is a lost packet
    // However many packets are refused, only one wait for room is pending.
    if (!full_) {
        full_ = true;
        udp_.async_wait(asio::socket_base::wait_write, [weak = weak_from_this()](boost::system::error_code) {
            const auto self = weak.lock();
            if (!self) return;
            self->full_ = false;
            for (const auto& [id, core] : self->routes_) core->send_soon();
        });
    }
    return false;
}

void Socket::forget(const Core& core) {
    std::erase_if(routes_, [&](const auto& route) { return route.second.get() == &core; });
}

void Socket::forget_after(Clock::duration time, std::shared_ptr<Core> core) {
    if (!is_open()) return forget(*core);
    auto timer = std::make_shared<Timer>(loop, time);
    // The handler owns its timer, the socket and the connection, so all three last until it fires.
    timer->async_wait([timer, self = shared_from_this(), core](auto) { self->forget(*core); });
}

void Socket::established(std::shared_ptr<Core> core) {
    if (!identity_) return;
    clients_.push_back(std::move(core));
    changed.raise();
}

std::shared_ptr<Core> Socket::next_client() {
    if (clients_.empty()) return nullptr;
    auto core = std::move(clients_.front());
    clients_.pop_front();
    return core;
}

void Socket::shut() {
    // Taken out first, since closing a connection may change routes_ during the loop. The port
    // closes afterwards, so that farewells can still leave.
    const auto routes = std::exchange(routes_, {});
    for (const auto& [id, core] : routes) core->close({});
    clients_.clear();
    udp_.close();
    changed.raise();
}

}  // namespace qz::quic
