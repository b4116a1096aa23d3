// Ed25519 signatures as a server makes them.
#pragma once
#include <openssl/evp.h>

#include <algorithm>
#include <memory>

#include "base/bytes.h"
#include "support/trust.h"

namespace qz::test {

class Signer {
public:
    explicit Signer(const ByteArray<32>& seed)
        : key_(EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, seed.data(), seed.size()), EVP_PKEY_free) {}

    ByteArray<32> public_key() const {
        ByteArray<32> key;
        std::size_t size = key.size();
        EVP_PKEY_get_raw_public_key(key_.get(), key.data(), &size);
        return key;
    }
    ByteArray<64> sign(ByteView message) const {
        ByteArray<64> signature;
        std::size_t size = signature.size();
        const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
        EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key_.get());
        EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size());
        return signature;
    }

    // A signed list as servers hand it out: length, body, signature of the label and the body.
    Bytes pack(ByteView body, std::string_view label = {}) const {
        Bytes message(label.begin(), label.end()), packed;
        append(message, body);
        append_le(packed, std::uint16_t(body.size()));
        append(packed, body);
        append(packed, sign(message));
        return packed;
    }

private:
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key_;
};

inline Signer signer(std::string_view key) {
    ByteArray<32> seed{};
    std::ranges::copy(trust_file(key), seed.begin());
    return Signer(seed);
}
// The owner of the system, as far as this build trusts him, and whoever makes its releases.
inline Signer server_signer() { return signer("server.ed25519.key"); }
inline Signer release_signer() { return signer("release.ed25519.key"); }

}  // namespace qz::test
