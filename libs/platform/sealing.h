// Secrets on the disk: sealed bytes can only be opened on this PC, or by this user on it.
#pragma once
#include "base/bytes.h"
#include "base/result.h"
#include "base/secret.h"

namespace qz::platform {

enum class SealedFor : std::uint8_t { machine, user };

Result<Bytes> seal(ByteView secret, SealedFor whom);
Result<SecretBytes> unseal(ByteView sealed);

}  // namespace qz::platform
