// What a PathFollower holds. Its own tasks share it, and may outlive the path: after each wait they look at `closed`.
#pragma once
#include <map>

#include "link/path.h"
#include "link/peer_address.h"
#include "link/probe.h"

namespace qz::link {

struct PathFollower::State : std::enable_shared_from_this<State> {
    explicit State(const asio::any_io_executor& executor) : news(executor, Instant::max()) {}
    void close();

    void open_socket(UdpSocket bound);
    void wake() { news.cancel(); }
    bool next_packet(PathPacket& packet);
    void on_probe(const Probe& probe, const Endpoint& from);
    std::optional<Opened> open(ByteView datagram, Bytes& plain);
    void set_key(const Key32& key);
    bool dispatch(proto::Channel channel, ByteView datagram);

    std::string session_id;
    bool is_initiator = false;
    bool closed = false;

    // The road.
    bool live = false;
    std::shared_ptr<DatagramSocket> socket;
    PeerAddress peer;
    std::unique_ptr<PathRelay> relay;
    bool lost = false, loss_told = false;

    // The sealed channels.
    std::optional<proto::Sealer> sealer;
    std::map<proto::Channel, proto::ReplayWindow> replay;
    std::optional<CheckCode> check_code;
    Bytes sealed;

    Timer news;  // cancelled when receive() should look again
    bool relay_first = false;
    unsigned packets = 0;
};

}  // namespace qz::link
