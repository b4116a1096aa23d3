#include "proto/sha256.h"

#include <openssl/evp.h>
#include <openssl/sha.h>

namespace qz::proto {

ByteArray<32> sha256(ByteView bytes) {
    ByteArray<32> digest;
    SHA256(bytes.data(), bytes.size(), digest.data());
    return digest;
}

Sha256::Sha256() : state_(EVP_MD_CTX_new(), EVP_MD_CTX_free) { EVP_DigestInit(state_.get(), EVP_sha256()); }

Sha256& Sha256::add(ByteView bytes) {
    EVP_DigestUpdate(state_.get(), bytes.data(), bytes.size());
    return *this;
}

ByteArray<32> Sha256::digest() {
    ByteArray<32> digest;
    EVP_DigestFinal(state_.get(), digest.data(), nullptr);
    return digest;
}

}  // namespace qz::proto
