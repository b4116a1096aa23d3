// How two PCs of one network agree on the key of a session without a server, and the six digits that both people see.
#pragma once
#include <string>

#include "lan/messages.h"
#include "proto/keys.h"
#include "state/device_key.h"

namespace qz::lan {

// This PC's half of one agreement.
struct LanHalf {
    std::string session_id;
    proto::EphemeralKey ephemeral;
    PublicKey device_key;
    Bytes signature;

    static Result<LanHalf> make(const DeviceKey& key, std::string session_id);

    proto::EndKeys keys() const { return {device_key, ephemeral.share}; }
    SignedShare signed_share() const { return {ephemeral.share, signature}; }
    Commitment commitment() const;
};

// The session's key from this half and the peer's share. Fails when that is not signed by the peer's device key.
Result<Key32> finish(const LanHalf& half, bool is_initiator, const PublicKey& peer_key, const SignedShare& peer);

// The check code; the first form is for sessions that older PCs open in one step.
std::uint32_t lan_code_digits(const Key32& session_key);
std::uint32_t lan_code_digits_v2(const Key32& session_key, std::string_view session_id, const proto::EndKeys& initiator,
                                 const proto::EndKeys& responder);
std::string code_text(std::uint32_t digits);

}  // namespace qz::lan
