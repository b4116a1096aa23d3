/*
 * Does the cryptography by which two ends agree on a session key, on top of OpenSSL. Each end
 * makes a fresh X25519 pair, shows its share with a commitment or an Ed25519 signature, and
 * combines its secret with the other share; session_key then turns the result into the key.
 * Commitments, signatures, key and check code all take in the context, so none of them carries
 * over to another session. The functions keep no state, and both ends must feed them identical
 * bytes.
 */
#include "proto/keys.h"

#include <fmt/format.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <memory>

#include "platform/random.h"
#include "proto/sha256.h"

namespace qz::proto {
namespace {

using Pkey = std::unique_ptr<EVP_PKEY, decltype([](EVP_PKEY* key) { EVP_PKEY_free(key); })>;
using PkeyContext = std::unique_ptr<EVP_PKEY_CTX, decltype([](EVP_PKEY_CTX* context) { EVP_PKEY_CTX_free(context); })>;
using DigestContext = std::unique_ptr<EVP_MD_CTX, decltype([](EVP_MD_CTX* context) { EVP_MD_CTX_free(context); })>;

// The length in front, four bytes with the lowest first, marks where the context ends: "s1"
// becomes 02 00 00 00 73 31. Without it, bytes could move between the context and what follows and
// still give the same input.
void append_context(Bytes& to, ByteView context) {
    append_le(to, std::uint32_t(context.size()));
    append(to, context);
}

// A different label for each purpose keeps bytes made for one, such as a signature, from being
// valid for another. Changing a label breaks agreement with peers that use the old one.
Bytes bound(std::string_view label, ByteView context) {
    Bytes bytes(label.begin(), label.end());
    append_context(bytes, context);
    return bytes;
}

Key32 hmac(ByteView key, ByteView message) {
    Key32 code;
    HMAC(EVP_sha256(), key.data(), int(key.size()), message.data(), message.size(), code.reveal().data(), nullptr);
    return code;
}

// HKDF-SHA256 (RFC 5869), for results of up to 32 bytes.
Key32 derive(ByteView salt, ByteView secret, Bytes info) {
    const Key32 extracted = hmac(salt, secret);
    // HKDF numbers its output blocks from 1. One HMAC-SHA256 block is 32 bytes, so the first block
    // is the whole result.
    info.push_back(1);
    return hmac(extracted.reveal(), info);
}

}  // namespace

// Any 32 random bytes serve as an X25519 secret, and the share is computed from them. When the
// random source fails, its error is returned instead of a key.
Result<EphemeralKey> make_ephemeral_key() {
    EphemeralKey key;
    if (auto filled = platform::fill_random(key.secret.reveal()); !filled) return fail(filled.error());
    const Pkey own(EVP_PKEY_new_raw_private_key(EVP_PKEY_X25519, nullptr, key.secret.reveal().data(), 32));
    std::size_t size = key.share.size();
    EVP_PKEY_get_raw_public_key(own.get(), key.share.data(), &size);
    return key;
}

// `shared` may be used only after a result of true.
bool shared_secret(const Key32& secret, const PublicKey& peer_share, Key32& shared) {
    const Pkey own(EVP_PKEY_new_raw_private_key(EVP_PKEY_X25519, nullptr, secret.reveal().data(), 32));
    const Pkey peer(EVP_PKEY_new_raw_public_key(EVP_PKEY_X25519, nullptr, peer_share.data(), peer_share.size()));
    const PkeyContext context(EVP_PKEY_CTX_new(own.get(), nullptr));
    std::size_t size = 32;
    // Fails for a result of zeros, which a share of small order gives.
    return EVP_PKEY_derive_init(context.get()) == 1 && EVP_PKEY_derive_set_peer(context.get(), peer.get()) == 1 &&
           EVP_PKEY_derive(context.get(), shared.reveal().data(), &size) == 1;
}

Bytes key_share_bytes(ByteView context, const PublicKey& share) {
    Bytes bytes = bound("qzandrel-key-v1", context);
    append(bytes, share);
    return bytes;
}

bool verify_signature(const PublicKey& signer, ByteView message, ByteView signature) {
    const Pkey key(EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, signer.data(), signer.size()));
    const DigestContext digest(EVP_MD_CTX_new());
    // Ed25519 does its own hashing, so no digest is named and the message is passed whole in a
    // single call.
    return EVP_DigestVerifyInit(digest.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(digest.get(), signature.data(), signature.size(), message.data(), message.size()) == 1;
}

bool verify_key_share(const PublicKey& identity, ByteView context, const PublicKey& share, ByteView signature) {
    return verify_signature(identity, key_share_bytes(context, share), signature);
}

Commitment share_commitment(ByteView context, const PublicKey& share) {
    Bytes bytes = bound("qzandrel-share-commit-v1", context);
    append(bytes, share);
    return sha256(bytes);
}

// The order of the two values counts: swapped, they give another commitment.
Commitment lan_share_commitment(ByteView context, const ByteArray<32>& first, const ByteArray<32>& second) {
    Bytes bytes = bound("qzandrel-lan-commit-v2", context);
    append(bytes, first);
    append(bytes, second);
    return sha256(bytes);
}

bool lan_commitment_matches(ByteView context, const ByteArray<32>& first, const ByteArray<32>& second,
                            const Commitment& commitment) {
    return lan_share_commitment(context, first, second) == commitment;
}

Key32 session_key(const Key32& shared, ByteView context, const EndKeys& initiator, const EndKeys& target) {
    Bytes info = bound("qzandrel-session-v1", context);
    // Both identities and both shares go into the key, so ends that disagree about any of them get
    // different keys.
    for (const auto& key : {initiator.identity, target.identity, initiator.share, target.share}) append(info, key);
    return derive({}, shared.reveal(), std::move(info));
}

std::string derive_check_code(ByteView context, const EndKeys& own, const EndKeys& peer) {
    Bytes pairs[2];
    for (auto [pair, keys] : {std::pair(&pairs[0], &own), std::pair(&pairs[1], &peer)}) {
        append(*pair, keys->identity);
        append(*pair, keys->share);
    }
    // Each end calls itself `own`, so the pairs are put in byte order to give both the same
    // transcript. An identity of 01 01.. goes before one of 02 02.. on either side.
    if (pairs[0] > pairs[1]) std::swap(pairs[0], pairs[1]);
    Bytes transcript;
    append_context(transcript, context);
    append(transcript, pairs[0]);
    append(transcript, pairs[1]);
    constexpr std::string_view salt = "qzandrel-verify-code-v1", info = "code";
    const Key32 code = derive(as_bytes(salt), transcript, Bytes(info.begin(), info.end()));
    // The first eight bytes, read as a number with the lowest byte first, are reduced to six
    // digits. Leading zeros stay: 2257 is shown as 002257.
    return fmt::format("{:06}", load_le<std::uint64_t>(code.reveal().data()) % 1'000'000);
}

}  // namespace qz::proto
