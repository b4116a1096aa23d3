// A device's identity for tests: an Ed25519 key pair.
#pragma once
#include <openssl/evp.h>

#include <memory>

#include "base/bytes.h"
#include "base/result.h"

namespace qz::test {

// Makes an Ed25519 key pair from one number and signs messages with it. The same seed gives the
// same identity in each run, and copies share one key.
class Device {
public:
    explicit Device(std::uint8_t seed) {
        ByteArray<32> bytes;
        // Seed 7 makes a private key of 32 bytes of 7.
        bytes.fill(seed);
        key_.reset(EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, bytes.data(), bytes.size()), EVP_PKEY_free);
    }
    ByteArray<32> public_key() const {
        ByteArray<32> bytes;
        std::size_t size = bytes.size();
        EVP_PKEY_get_raw_public_key(key_.get(), bytes.data(), &size);
        return bytes;
    }
    Result<Bytes> sign(ByteView message) const {
        const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
        Bytes signature(64);
        std::size_t size = signature.size();
        // No digest is named, since Ed25519 does its own hashing and takes the message in one
        // call. Its signatures have 64 bytes.
        if (EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key_.get()) != 1 ||
            EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size()) != 1)
            return fail("no signature");
        return signature;
    }

private:
    std::shared_ptr<EVP_PKEY> key_;
};

}  // namespace qz::test
