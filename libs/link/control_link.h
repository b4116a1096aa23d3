// The device's link to one control node: requests with their replies, and what the node tells on its own.
//
// A link never reconnects. Once its connection has failed, every request fails and next_push tells why; the holder
// then opens a new one. Requests may run side by side. They may outlive the link: letting it go closes the connection,
// and they end with an error.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "link/quic.h"
#include "proto/directory.h"
#include "proto/wire.h"

namespace qz::link {

using proto::Wire;

inline constexpr char no_answer[] = "сервер не ответил вовремя";

// The device's identity: who it is, and a function that signs with its key.
struct DeviceSigner {
    proto::PublicKey public_key;
    std::function<Result<Bytes>(ByteView message)> sign;
};

// Host name or IPv4 address, with a port or without (47220). Fails with "сервер {} не найден".
Task<Result<quic::Address>> resolve_control(std::string text);

// Milliseconds that a node takes to accept a connection; nothing when it does not within two attempts of 1.2 s.
Task<std::optional<std::uint32_t>> ping_node(quic::Address node, std::string server_name, Bytes certificate);

class ControlLink {
public:
    // Without a connection: it only holds the identity, and requests fail with "нет связи с сервером".
    explicit ControlLink(DeviceSigner device = {});
    // Connects; nothing is sent yet. `server_key` signs what the node hands out.
    static Task<Result<ControlLink>> open(DeviceSigner device, quic::Address node, std::string server_name,
                                          Bytes certificate, proto::PublicKey server_key);
    ControlLink(ControlLink&&) noexcept;
    ControlLink& operator=(ControlLink&&) noexcept;
    ~ControlLink();

    bool connected() const;      // was opened; the connection may have failed since
    quic::Address node() const;  // of an opened one
    const DeviceSigner& device() const;

    // One request and its reply, within 15 s.
    Task<Result<Wire>> call(Wire request) const;

    // The next message that the node sent on its own, in its order. An error is the end of the link.
    // Without a connection it waits for ever.
    Task<Result<Wire>> next_push() const;
    // Whether pushes, or the end of the link, wait to be taken.
    bool push_backlog() const;

    // Signs in: from then on calls come over this link, and no other. The code `refused` (frames.h) changes nothing.
    Task<Result<>> hello(std::string public_id) const;

    // Requests that the node accepts, or refuses with a reason.
    Task<Result<>> heartbeat(bool password_set, std::uint64_t password_epoch) const;
    Task<Result<>> consent(std::string session_id, bool allow) const;
    Task<Result<>> hangup(std::string session_id) const;
    // Carries a sealed datagram to the peer when there is no path yet.
    Task<Result<>> relay_data(std::string session_id, Bytes body) const;

    // Tells that a session's path is lost. The answer may name another node to go on with.
    Task<Result<std::optional<proto::wire::ConnectElsewhere>>> path_down(std::string session_id) const;

    // Asks for a session with a device, after giving the specialist's name. The reply comes as it is.
    Task<Result<Wire>> connect_named(std::string public_id, std::string name) const;

    // The address book. Replies come as they are; older forms are used with a node that does not know the newer ones.
    Task<Result<Wire>> address_put(std::string public_id, std::string label) const;
    Task<Result<Wire>> address_save(std::string public_id, std::string label, std::string note) const;
    Task<Result<Wire>> address_save_grouped(std::string public_id, std::string label, std::string note,
                                            std::string group_id) const;
    Task<Result<Wire>> address_remove(std::string public_id) const;
    Task<Result<Wire>> address_book() const;
    // Nothing when the node knows no groups.
    Task<Result<std::optional<Wire>>> group_put(std::string group_id, std::string name) const;
    Task<Result<std::optional<Wire>>> group_remove(std::string group_id) const;
    Task<Result<std::optional<proto::wire::AddressBook4>>> address_book4() const;

    // The control nodes, checked, with the signed bytes they came in.
    struct Directory {
        proto::DirectoryBody body;
        Bytes packed;
    };
    Task<Result<Directory>> directory() const;
    // The signed directory of update nodes, which `check` has accepted.
    using CheckDirectory = std::function<Result<>(const proto::PublicKey& server_key, ByteView packed)>;
    Task<Result<Bytes>> update_directory(CheckDirectory check) const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace qz::link
