// The path of one session: how its sealed messages reach the other PC and come from there.
//
// Every seat owns one. LAN mode builds it ready to use; otherwise the control server's pushes lead it: it agrees on the
// session's key with the peer, looks for a direct road by probing the peer's addresses, follows the peer when its
// address changes, and takes the relay when there is no direct road.
//
// A path lives on the loop thread. Its data functions never wait. Its tasks may be awaited while the path is
// destroyed: they then end with an error or `false`, and touch nothing of it.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/loop.h"
#include "base/secret.h"
#include "link/control_link.h"
#include "link/endpoint.h"
#include "link/relay.h"
#include "link/video_writer.h"
#include "proto/cipher.h"
#include "proto/control.h"
#include "proto/wire.h"

namespace qz::link {

enum class PathOutcome {
    unchanged,
    live,     // the direct road has just been confirmed
    relayed,  // the session now goes over the relay
};

// What a path needs that the server's pushes lead.
struct PathSetup {
    bool is_initiator;  // this PC asks for the session: it is the one that views. No push changes that.
    DeviceSigner device;
    // Sends a request over the control link of the moment.
    std::function<Task<Result<Wire>>(Wire request)> ask;
    // Told, on the loop, what came of a road that the path opened in a task of its own: `live`, `relayed` or an error.
    std::function<void(Result<PathOutcome>)> report;
    bool direct_allowed = true;
    Bytes relay_certificate;  // DER
    JoinRelay join = join_relay;
};

// What the receive step yields. One object serves all packets of a path; its memory is used again.
struct PathPacket {
    enum class Kind { datagram, relay_body, path_gone } kind;
    Endpoint from;  // of a datagram
    Bytes data;
};

class PathFollower {
public:
    PathFollower(Loop& loop, PathSetup setup);
    // A direct session of the local network. The socket is bound and used by nobody else.
    static PathFollower lan(UdpSocket socket, const Endpoint& peer, std::string session_id, const Key32& session_key,
                            bool is_initiator);

    PathFollower(PathFollower&&) noexcept;
    PathFollower& operator=(PathFollower&&) noexcept;
    ~PathFollower();  // leaves the relay, closes the socket, wipes the keys

    // Reacts to a push of the control server about this session. Other pushes change nothing.
    Task<Result<PathOutcome>> on_wire(Wire push);
    // Probes the peer's addresses while the path searches, and the direct road when nothing comes over it. A road that
    // stays silent is lost. To be called every 200 ms.
    void send_probes();
    // The peer has fallen silent, though the road stands. It goes on if the peer is heard before another one is found.
    void take_for_lost();

    // Waits for the next packet: a datagram, a relay body or, once for each loss, "path gone".
    // One task at a time may wait. False when the path is destroyed.
    Task<bool> receive(PathPacket& packet);

    // Opens a packet into `plain`. Nothing for what needs no more care: probes, which are answered here, and
    // whatever is forged, repeated or for another session.
    struct Opened {
        proto::Channel channel;
        ByteView payload;       // lies in `plain`
        std::uint64_t counter;  // grows with each message that the peer sends on this channel
    };
    std::optional<Opened> take_channel(const PathPacket& packet, Bytes& plain);
    // The same for a datagram that came through the control server.
    std::optional<Opened> take_channel(ByteView datagram, Bytes& plain);

    // Seals a payload of 1 to 1365 bytes and sends it on its way. False when it was not: no key, no road, too large,
    // or the lane is full.
    bool send_channel(proto::Channel channel, ByteView payload);
    // For what is said once, and may not get lost: a direct road gets several copies, of which the peer takes one.
    // Messages keep their order where that matters.
    bool send_surely(proto::Channel channel, ByteView payload);
    // The same, except for messages that the next one of their kind makes up for: these go once.
    bool send_control(const proto::ControlMessage& message);
    // For long rows of messages that nobody acknowledges: no more than blind_room() at a time, so that a narrow road
    // does not lose them. Without that a direct road would take them all at once.
    std::size_t blind_room() const;
    double loss() const;  // share of them that gets lost; 0 where none ever does
    bool send_blindly(proto::Channel channel, ByteView payload);
    // For answers in several pieces that nobody acknowledges. Each piece is sent a few times more soon after (sound:
    // once more), and again after a silence. At most repeated_room() at a time; then there is no room until the peer
    // has been heard again.
    std::size_t repeated_room() const;
    bool send_repeatedly(proto::Channel channel, ByteView payload);
    // How many messages of the bulk channels (clipboard, files, disk, tunnel) would be taken now. Pumps send no more
    // than that.
    std::size_t bulk_room() const;

    // Sends an encoded picture (its chunk blob), or drops it.
    VideoWriter::Sent send_video(ByteView blob, bool key);
    // What sends them, for its pace and figures; null without a road.
    VideoWriter* video_writer();

    // Seals a control message that travels through the control server. Empty without a key.
    Bytes seal_for_server(ByteView payload);

    bool keyed() const;         // the session key is agreed
    bool is_initiator() const;  // this PC asked for the session: it is the one that views
    bool can_send() const;      // there is the relay or a direct socket, over which the peer may not be found yet
    bool relayed() const;       // over the lanes of a relay, which lose nothing
    bool live() const;          // a road was found, and no new search has begun: a direct one, or a joined relay
    bool loses() const;         // a direct road, on which messages get lost now and then
    bool lost() const;          // the road failed, and the next search has not begun
    Instant heard() const;      // the last sign of life from the peer

    // The host's note that it has opened the seat on this road. The next search clears it.
    bool opened() const;
    void set_opened();

    // What the agreement has shown; nothing before its end, and in the local network.
    struct Proof {
        proto::PublicKey device;  // the peer's
        // The six digits. Empty when the peer had not committed to its key share before it could see ours: whoever sits
        // between the two may then have chosen his own share by the digits.
        std::string code;
    };
    const std::optional<Proof>& proof() const;

    struct State;

private:
    explicit PathFollower(std::shared_ptr<State> state);
    std::shared_ptr<State> state_;
};

// What arrived on all paths since the program started.
struct ReceiveCounters {
    std::uint64_t relay_bodies, relay_bytes;
    std::uint64_t unreadable;  // did not open
    std::uint64_t repeated;    // opened, but had been seen before or was our own; of sessions with a relay
};
const ReceiveCounters& receive_counters();

}  // namespace qz::link
