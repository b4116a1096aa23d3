// What the services of one local network tell each other outside a session: one message in one UDP datagram,
// "qz-lan-1" and the encoded message.
#pragma once
#include <optional>
#include <string>
#include <variant>

#include "base/result.h"
#include "proto/host_facts.h"
#include "proto/keys.h"
#include "proto/pack.h"

namespace qz::lan {

using proto::Commitment;
using proto::PublicKey;

// One end's signed key share.
struct SignedShare {
    PublicKey share;
    Bytes signature;
};

// Finding each other
struct Discover {};
struct NameReply {
    std::string name;
};
struct DiscoverReply {
    std::string name;
    ByteArray<6> mac;  // zeros when unknown
};
struct DiscoverV2 {};
struct DiscoverReplyV2 {
    std::string name;
    ByteArray<6> mac;
    std::optional<std::string> number;
};
struct DiagnosticsRequest {};
struct Diagnostics {
    proto::DiagnosticsCard card;
};

// Opening a session. The dialling end commits to its key share, and both show theirs only once they hold the other's
// commitment.
struct CommitRequest {
    std::string session_id;
    PublicKey device_key;
    Commitment commitment;
    std::string name;
};
struct CommitAnswer {
    std::string session_id;
    PublicKey device_key;
    Commitment commitment;
};
struct Reveal {
    std::string session_id;
    SignedShare share;
};
struct RevealAnswer {
    std::string session_id;
    SignedShare share;
    std::uint16_t port;  // where the session goes on
    bool password_required;
};
struct CheckCode {
    std::string session_id;
    std::uint32_t code;
};
struct Pending {  // the person there has not decided yet
    std::string session_id;
};
struct Refuse {
    std::string session_id;
    std::string reason;
};

// Older ends show their share in the request.
struct OneStepRequest {
    std::string session_id;
    PublicKey device_key;
    SignedShare share;
    std::string name;
};
struct OneStepAnswer {
    std::string session_id;
    PublicKey device_key;
    SignedShare share;
    std::uint16_t port;
    bool password_required;
};
struct OldRequest {  // nobody sends it
    std::string session_id;
    PublicKey device_key;
    SignedShare share;
    std::string name;
};

// In index order.
using LanMsg = std::variant<OldRequest, Pending, OneStepAnswer, Refuse, Discover, NameReply, CheckCode, DiscoverReply,
                            DiagnosticsRequest, Diagnostics, DiscoverV2, DiscoverReplyV2, OneStepRequest, CommitRequest,
                            Reveal, CommitAnswer, RevealAnswer>;

Bytes encode(const LanMsg& message);
std::optional<LanMsg> decode(ByteView datagram);

// "lan-" and 16 random hexadecimal digits.
Result<std::string> new_session_id();
// Others may make longer ones.
bool valid_session_id(std::string_view text);

}  // namespace qz::lan
