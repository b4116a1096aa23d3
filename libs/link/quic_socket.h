// A UDP socket with its QUIC connections: one for a client, any number for a server.
#pragma once
#include <deque>
#include <unordered_map>

#include "base/secret.h"
#include "link/quic_core.h"

namespace qz::quic {

class Socket : public std::enable_shared_from_this<Socket> {
public:
    // With an identity it accepts clients. `reset_key` is the same for all runs of a server.
    static Result<std::shared_ptr<Socket>> open(Loop& loop, const Address& at, Credentials identity = {},
                                                const Key32& reset_key = {});

    std::shared_ptr<Core> next_client();
    // Ends all connections and frees the port.
    void shut();
    bool is_open() const { return udp_.is_open(); }

    // For the connections:
    void route(const ngtcp2_cid& id, std::shared_ptr<Core> to) { routes_[key(id)] = std::move(to); }
    void unroute(const ngtcp2_cid& id) { routes_.erase(key(id)); }
    // Proves to a client that this server knows nothing of its connection any more.
    void make_reset_token(const ngtcp2_cid& id, std::uint8_t* token) const;
    void forget(const Core& core);
    void forget_after(Clock::duration time, std::shared_ptr<Core> core);
    void established(std::shared_ptr<Core> core);
    // False when the socket is full; all connections send again once there is room.
    bool send(ByteView packet, const Address& to);

    Loop& loop;
    Signal changed;  // a client has arrived, or the end
    Address local;

private:
    Socket(Loop& loop, Credentials identity, const Key32& reset_key)
        : loop(loop), changed(loop), identity_(std::move(identity)), reset_key_(reset_key), udp_(loop) {}
    static std::string key(const ngtcp2_cid& id) { return {reinterpret_cast<const char*>(id.data), id.datalen}; }
    void listen();
    void receive_all();
    void receive(ByteView packet, const Address& from);
    void reset_unknown(const ngtcp2_version_cid& header, std::size_t packet_size, const Address& from);

    Credentials identity_;
    Key32 reset_key_;
    asio::ip::udp::socket udp_;
    std::unordered_map<std::string, std::shared_ptr<Core>> routes_;  // by connection id
    std::deque<std::shared_ptr<Core>> clients_;
    bool full_ = false;
};

}  // namespace qz::quic
