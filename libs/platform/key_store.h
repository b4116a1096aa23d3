// Signing keys (Ed25519) that the operating system keeps: it signs with them and never gives them out.
#pragma once
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "base/secret.h"

namespace qz::platform {

class KeyStore {
public:
    enum Failure : int { no_such_key = 19001, algorithm_refused = 19002 };

    virtual ~KeyStore() = default;
    // Each gives the public half.
    virtual Result<ByteArray<32>> find(const std::string& name) = 0;
    virtual Result<ByteArray<32>> create(const std::string& name) = 0;
    virtual Result<ByteArray<32>> import(const std::string& name, const Key32& seed) = 0;
    virtual Result<ByteArray<64>> sign(const std::string& name, ByteView message) = 0;
};

// This system's store. Where there is none, it holds no key and refuses new ones.
KeyStore& key_store();

}  // namespace qz::platform
