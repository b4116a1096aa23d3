// Brokers sessions between devices: admission, key agreement, the search for a path, the relay.
#pragma once
#include <functional>
#include <map>
#include <memory>

#include "servers/devices.h"
#include "servers/relay_node.h"
#include "support/rough_road.h"

namespace qz::servers {

class Sessions {
public:
    Sessions(Loop& loop, Devices& devices, RelayNode& relay) : loop_(loop), devices_(devices), relay_(relay) {}

    // With faults set, the two ends of a direct path are given a forwarder that has them in place of each other.
    std::optional<test::RoadFaults> roads;
    test::RoughRoad* road(const std::string& session_id);
    void set_faults(test::RoadFaults faults);  // of all roads, also of those in use
    // The answer to the next PathDown, once.
    std::optional<proto::wire::ConnectElsewhere> elsewhere;

    // The two ends agree on their key only once somebody may come in, as with some servers.
    bool late_keys = false;

    // What somebody who has broken into the server can do.
    struct Crime {
        std::map<std::string, std::string> stand_ins;            // the device that answers for a number
        std::function<void(proto::wire::AgreeKey&)> swaps_keys;  // in what both ends are told
        std::function<void(proto::wire::Incoming&)> introduces;  // whom the target is told to expect
        std::optional<std::string> session;                      // what the next one is called
        bool refuses_commitments = false;                        // like an older server
    } crime;

    // A device has signed in again; its sessions go on.
    void resume(Device& device);

    Wire on(Device& device, const proto::wire::NameClaim& claim);
    Wire on(Device& device, const proto::wire::Connect& request);
    Wire on(Device& device, const proto::wire::InviteCreate& request);
    Wire on(Device& device, const proto::wire::InviteJoin& request);
    Wire on(Device& device, const proto::wire::Consent& answer);
    Wire on(Device& device, const proto::wire::Hangup& request);
    Wire on(Device& device, const proto::wire::Access& outcome);
    Wire on(Device& device, const proto::wire::AccessFail& outcome);
    Wire on(Device& device, const proto::wire::ShareCommit& commit);
    Wire on(Device& device, const proto::wire::KeyShare& share);
    Wire on(Device& device, const proto::wire::RelayData& data);
    Wire on(Device& device, const proto::wire::Punch& punch);
    Wire on(Device& device, const proto::wire::PathLive& live);
    Wire on(Device& device, const proto::wire::PathDown& down);
    Wire on(Device& device, const proto::wire::WantRelay& request);

private:
    struct End {
        Device* device;
        std::optional<std::vector<std::string>> addresses;  // for the search in hand
        std::optional<Instant> resumed;                     // its next PathDown only names the session
    };
    struct Session {
        std::string id;
        std::array<End, 2> ends;  // the specialist's, the target's
        unsigned search = 0;
        bool searching = false, agreeing = false;
        std::unique_ptr<test::RoughRoad> road;
    };
    struct Place {
        Session* session = nullptr;
        int end = 0;
        Device& other() const { return *session->ends[1 - end].device; }
        explicit operator bool() const { return session; }
    };
    Place find(const Device& device, const std::string& session_id);
    Wire open(Device& specialist, Device& target, const Session* invited_from);
    void agree(Session& session);
    void seek(Session& session);
    void use_relay(Session& session);
    Task<> drop_forgotten(Device& device);
    Task<> limit_search(std::string session_id, unsigned search);
    // Passes a message on to the other end as a push.
    template <class Message>
    Wire pass_on(Device& device, const Message& message);
    Wire end(Device& device, const std::string& session_id, const std::string& reason);

    Loop& loop_;
    Devices& devices_;
    RelayNode& relay_;
    std::map<std::string, Session> sessions_;
    std::map<std::string, std::string> invitations_;  // code to session
    unsigned count_ = 0;
};

}  // namespace qz::servers
