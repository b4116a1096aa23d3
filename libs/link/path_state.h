// What a PathFollower holds. Its own tasks share it, and may outlive the path: after each wait they look at `closed`.
#pragma once
#include <map>

#include "link/blind_pace.h"
#include "link/datagram_socket.h"
#include "link/path.h"
#include "link/peer_address.h"
#include "link/probe.h"
#include "link/said.h"
#include "proto/keys.h"

namespace qz::link {

// This PC's half of the key agreement.
struct KeyAgreement {
    proto::EphemeralKey key;
    Bytes signature;
    proto::PublicKey peer;  // device key
    bool waits_for_peer;    // our commitment is out: the share follows once the peer is bound too
    bool revealed = false;  // the share has gone out, whatever the answer was
    bool accepted = false;  // the server took it
};

struct PathFollower::State : std::enable_shared_from_this<State> {
    State(Loop& loop, PathSetup setup) : loop(loop), setup(std::move(setup)), news(loop, Instant::max()) {}
    void close();

    // Pushes and what follows from them, in path_server.cpp and path_agreement.cpp
    using Reaction = Task<Result<PathOutcome>>;
    Reaction on(proto::wire::SeekPath push);
    Reaction on(proto::wire::Peer push);
    Reaction on(proto::wire::PathLive push);
    Reaction on(proto::wire::UseRelay push);
    Reaction on(proto::wire::AgreeKey push);
    Reaction on(proto::wire::KeyShare push);
    Reaction on(proto::wire::ShareCommit push);
    Reaction nothing();
    Reaction progress();
    Result<> finish_key(const proto::wire::KeyShare& peer);
    Task<Result<>> begin_seek();
    void probe_all();
    Task<> confirm_live();
    Task<Result<>> request_relay();
    Task<> join_relay();
    Task<> lose_soon();
    // A request and its answer. Both fail once the path is gone, so that the caller stops there.
    Task<Result<Wire>> ask(Wire request);
    Task<Result<>> tell(Wire request);

    // What comes and goes, in path.cpp
    void open_socket(UdpSocket bound);
    void set_key(const Key32& key);
    void wake() { news.cancel(); }
    bool next_packet(PathPacket& packet);
    std::optional<Opened> open(ByteView datagram, Bytes& plain);
    void on_probe(const Probe& probe, const Endpoint& from);
    bool seal(proto::Channel channel, ByteView payload);
    bool dispatch(proto::Channel channel, ByteView datagram);
    VideoWriter& direct_writer();

    // Whether the peer is still there, and has what was said once, in path_direct.cpp
    void take_road();
    void note_heard(bool elsewhere = false);
    void watch_road();
    void ask_for_sign();
    bool road_closed() const;
    bool others_first(proto::Channel channel) const;
    bool say(Said& message);
    void keep(Said message);
    void drop_needless();
    void say_due();
    void repeat();
    static Task<> repeat_said(std::shared_ptr<State> state);

    Loop& loop;
    PathSetup setup;
    std::string session_id;
    bool closed = false;

    // The agreement. A commitment that came before we showed our share proves that the peer did not choose his by it.
    struct PeerCommitment {
        proto::Commitment value;
        bool in_time;
    };
    std::optional<KeyAgreement> agreement;
    std::optional<PeerCommitment> peer_commitment;
    std::optional<proto::wire::ShareCommit> early_commitment;  // came before our agreement for its session
    std::optional<proto::wire::KeyShare> early_share;          // waits until ours is out
    bool seek_pending = false;                                 // the search starts once there is a key

    enum class Road { searched, works, silent, lost } road = Road::searched;  // a silent one may come back
    bool loss_told = false;
    bool opened = false;
    std::optional<proto::wire::RelayTicket> ticket;
    unsigned searches = 0;  // tells a task that its search is over
    std::shared_ptr<DatagramSocket> socket;
    PeerAddress peer;
    std::unique_ptr<PathRelay> relay;
    std::optional<VideoWriter> own_writer;  // from the first picture on, unless the relay has one
    Instant heard = Clock::now();           // the last sign of life from the peer
    Instant asked = heard;                  // when the peer was last asked for one, on a direct road
    int unanswered = 0;

    std::vector<Said> said;
    bool repeating = false;
    BlindPace blind;

    // The sealed channels.
    std::optional<proto::Sealer> sealer;
    std::map<proto::Channel, proto::ReplayWindow> replay;
    std::optional<Proof> proof;
    Bytes sealed;

    Timer news;  // cancelled when receive() should look again
    bool relay_first = false;
    unsigned packets = 0;
};

}  // namespace qz::link
