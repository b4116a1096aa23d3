#include "proto/sha256.h"

#include <openssl/sha.h>

namespace qz::proto {

ByteArray<32> sha256(ByteView bytes) {
    ByteArray<32> digest;
    SHA256(bytes.data(), bytes.size(), digest.data());
    return digest;
}

}  // namespace qz::proto
