// A PC as the network sees it: a control link and one session's path, without anything that a user would see.
#pragma once
#include "diag/tasks.h"
#include "link/control_link.h"
#include "link/path.h"
#include "servers/control_node.h"
#include "support/run.h"
#include "support/sign.h"
#include "support/trust.h"

namespace qz::test {

namespace wire = proto::wire;

class Pc {
public:
    Pc(Loop& loop, std::uint8_t seed, const servers::ControlNode& node, bool direct = true)
        : loop_(loop), key_({seed}), node_(node), direct_(direct) {
        make_path(false);
        spawn(loop, "probes", probe());
    }

    // Connects, registers and signs in.
    void sign_in(bool password_set) {
        link = *drive(loop_, link::ControlLink::open(device(), node_.address(), "localhost",
                                                     trust_file("control.cert.der"), server_key()));
        const auto registered = drive(loop_, link.call(wire::Register{key_.public_key(), "pc"}));
        number = std::get<wire::Registered>(*registered).public_id;
        if (const auto accepted = drive(loop_, link.hello(number)); !accepted)
            throw std::runtime_error(accepted.error().text);
        if (!drive(loop_, link.heartbeat(password_set, 0))) throw std::runtime_error("no heartbeat");
        spawn(loop_, "pushes", follow());
    }
    // Asks for a session with `other`; both are then on their way to a path.
    wire::SessionOpened call(const Pc& other) {
        make_path(true);
        auto answer = drive(loop_, link.connect_named(other.number, "Анна"));
        auto& opened = std::get<wire::SessionOpened>(*answer);
        session = opened.session_id;
        return std::move(opened);
    }
    bool send(proto::Channel channel, std::string_view text) { return path->send_channel(channel, as_bytes(text)); }

    using Wire = proto::Wire;
    std::string number, session;
    link::ControlLink link;
    std::optional<link::PathFollower> path;
    std::optional<link::PathOutcome> road;  // the last one that came up
    std::vector<std::string> errors;
    std::vector<std::pair<proto::Channel, std::string>> heard;
    std::optional<wire::Incoming> incoming;
    std::string revoked;
    int gone = 0;

private:
    void make_path(bool is_initiator) {
        path.emplace(loop_, link::PathSetup{.is_initiator = is_initiator,
                                            .device = device(),
                                            .ask = [this](Wire request) { return link.call(std::move(request)); },
                                            .report = [this](Result<link::PathOutcome> outcome) { note(outcome); },
                                            .direct_allowed = direct_,
                                            .relay_certificate = trust_file("relay.cert.der")});
        spawn(loop_, "path", listen());
    }
    link::DeviceSigner device() const {
        return {key_.public_key(), [this](ByteView message) -> Result<Bytes> {
                    const auto signature = key_.sign(message);
                    return Bytes(signature.begin(), signature.end());
                }};
    }
    static proto::PublicKey server_key() {
        proto::PublicKey key;
        std::ranges::copy(trust_file("server.ed25519.pub"), key.begin());
        return key;
    }
    void note(const Result<link::PathOutcome>& outcome) {
        if (!outcome)
            errors.push_back(outcome.error().text);
        else if (*outcome != link::PathOutcome::unchanged)
            road = *outcome;
    }
    Task<> follow() {
        while (auto push = co_await link.next_push()) {
            if (auto* asked = std::get_if<wire::Incoming>(&*push)) {
                session = asked->session_id;
                incoming = std::move(*asked);
            } else if (const auto* end = std::get_if<wire::Revoke>(&*push)) {
                revoked = end->reason;
            } else {
                note(co_await path->on_wire(std::move(*push)));
            }
        }
    }
    Task<> listen() {
        link::PathPacket packet;
        Bytes plain;
        while (co_await path->receive(packet)) {
            if (packet.kind == link::PathPacket::Kind::path_gone) ++gone;
            if (const auto opened = path->take_channel(packet, plain))
                heard.emplace_back(opened->channel, std::string(as_text(opened->payload)));
        }
    }
    Task<> probe() {
        for (;;) {
            path->send_probes();
            co_await pause_for(200ms);
        }
    }

    Loop& loop_;
    Signer key_;
    const servers::ControlNode& node_;
    bool direct_;
};

}  // namespace qz::test
