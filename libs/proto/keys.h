// How the two ends of a session agree on its key: signed key shares, commitments to them, the key itself and the
// six digits by which two people can check that nobody sits between them.
//
// Everything is bound to a context: the session id, or a label where the network of one house needs codes of its own.
#pragma once
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "base/secret.h"

namespace qz::proto {

using PublicKey = ByteArray<32>;  // Ed25519 of a device, X25519 of a key share
using Commitment = ByteArray<32>;

// One end's fresh key pair for one session (X25519).
struct EphemeralKey {
    Key32 secret;
    PublicKey share;
};
Result<EphemeralKey> make_ephemeral_key();

// The secret that both ends share; false when the peer's share allows none.
bool shared_secret(const Key32& secret, const PublicKey& peer_share, Key32& shared);

// Ed25519.
bool verify_signature(const PublicKey& signer, ByteView message, ByteView signature);

// What a device signs to vouch for its share.
Bytes key_share_bytes(ByteView context, const PublicKey& share);
bool verify_key_share(const PublicKey& identity, ByteView context, const PublicKey& share, ByteView signature);

// Published before a share is shown, so that nobody can choose his share after seeing the other one.
Commitment share_commitment(ByteView context, const PublicKey& share);
Commitment lan_share_commitment(ByteView context, const ByteArray<32>& first, const ByteArray<32>& second);
bool lan_commitment_matches(ByteView context, const ByteArray<32>& first, const ByteArray<32>& second,
                            const Commitment& commitment);

// The identity key and the key share of one end.
struct EndKeys {
    PublicKey identity;
    PublicKey share;
};

// Both ends must name the initiator first.
Key32 session_key(const Key32& shared, ByteView context, const EndKeys& initiator, const EndKeys& target);

// Six digits; the same whichever end comes first.
std::string derive_check_code(ByteView context, const EndKeys& own, const EndKeys& peer);

}  // namespace qz::proto
