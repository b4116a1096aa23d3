#include "lan/agreement.h"

#include <fmt/format.h>

#include "proto/errors.h"

namespace qz::lan {

Result<LanHalf> LanHalf::make(const DeviceKey& key, std::string session_id) {
    const auto ephemeral = proto::make_ephemeral_key();
    if (!ephemeral) return fail(ephemeral.error());
    const auto signature = key.sign_raw(proto::key_share_bytes(as_bytes(session_id), ephemeral->share));
    if (!signature) return fail(signature.error());
    return LanHalf{std::move(session_id), *ephemeral, key.public_key(), Bytes(signature->begin(), signature->end())};
}

Commitment LanHalf::commitment() const {
    return proto::lan_share_commitment(as_bytes(session_id), device_key, ephemeral.share);
}

Result<Key32> finish(const LanHalf& half, bool is_initiator, const PublicKey& peer_key, const SignedShare& peer) {
    const auto context = as_bytes(half.session_id);
    Key32 shared;
    if (!proto::verify_key_share(peer_key, context, peer.share, peer.signature) ||
        !proto::shared_secret(half.ephemeral.secret, peer.share, shared))
        return proto::fail(proto::crypto_mismatch);
    const proto::EndKeys own = half.keys(), other{peer_key, peer.share};
    return is_initiator ? proto::session_key(shared, context, own, other)
                        : proto::session_key(shared, context, other, own);
}

// Words near the top would make some codes likelier than others.
static std::uint32_t pick_code(const Key32& derived) {
    const auto word = [&](std::size_t i) { return load_le<std::uint32_t>(&derived.reveal()[4 * i]); };
    for (std::size_t i = 0; i < 8; ++i)
        if (word(i) < 4'294'000'000) return word(i) % 1'000'000;
    return word(0) % 1'000'000;
}

std::uint32_t lan_code_digits(const Key32& session_key) {
    return pick_code(proto::session_key(session_key, as_bytes("qz-lan-code"), {}, {}));
}

std::uint32_t lan_code_digits_v2(const Key32& session_key, std::string_view session_id, const proto::EndKeys& initiator,
                                 const proto::EndKeys& responder) {
    const auto context = fmt::format("qz-lan-code-v2:{}", session_id);
    return pick_code(proto::session_key(session_key, as_bytes(context), initiator, responder));
}

std::string code_text(std::uint32_t digits) { return fmt::format("{:06}", digits); }

}  // namespace qz::lan
