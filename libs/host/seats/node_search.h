// Finds the control node that this PC is best signed in at. Attempts end within 10 s. They may run side by side: none
// signs in, since the server leads calls to the link that did so last.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "host/seats/config.h"
#include "link/control_link.h"
#include "state/device_key.h"

namespace qz::host {

// A link on which this PC has registered.
struct ServerConn {
    link::ControlLink link;
    std::string number;               // this PC's, as people read it: "123 456 789"
    std::optional<std::string> node;  // by its name in the directory; none for the configured address
};

// What is known of the control nodes.
struct NodeBook {
    std::vector<proto::DirectoryNode> nodes;
    std::optional<Instant> refreshed;

    std::optional<std::string> current;
    struct Left {
        std::string name;
        Instant at;
    };
    std::vector<Left> left;  // lately: not to be gone back to at once; the newest last

    void leave(const std::string& node);
    void move_to(std::optional<std::string> node);
    const proto::DirectoryNode* find(std::string_view name) const;
};

class NodeSearch {
public:
    NodeSearch(Pool& pool, const HostCfg& cfg, link::DeviceSigner device)
        : pool_(pool), cfg_(cfg), device_(std::move(device)) {}

    // The node at the configured address, or any that answers.
    Task<Result<ServerConn>> connect_server();
    // The named node; without a name a better one than the present, unless that answers quickly.
    Task<Result<ServerConn>> connect_node(std::optional<std::string> name);
    // One address and no other; without a time limit.
    Task<Result<ServerConn>> dial(quic::Address address);

    // Gets the directory anew over a link.
    Task<bool> refresh(const link::ControlLink& link);
    Task<std::optional<std::string>> node_at(quic::Address address);
    // The one that answers first. When no other does, those left lately take turns, and one to be avoided comes last.
    Task<std::optional<std::string>> nearest(std::optional<std::string> avoided = {});

    NodeBook book;

private:
    struct Race;
    Task<Result<>> read_trust();
    Task<> home(Race& race, quic::Address address);
    Task<> elsewhere(Race& race);
    Task<Result<ServerConn>> pick(std::optional<std::string> name);
    Task<Result<ServerConn>> dial_node(std::string name);
    Task<std::vector<proto::NodePing>> ping_all(std::vector<proto::DirectoryNode> nodes);
    Task<proto::NodePing> ping(proto::DirectoryNode node);

    Pool& pool_;
    const HostCfg& cfg_;
    const link::DeviceSigner device_;
    ServerMaterial trust_;  // as the last attempt found it
};

}  // namespace qz::host
