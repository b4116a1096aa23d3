// The failures of frames, messages, signatures and keys: `return fail(proto::undecodable);`
// A stream that fails passes its own error on instead.
#pragma once
#include "base/result.h"

namespace qz::proto {

enum ProtoError : int {
    frame_too_large = 20001,
    undecodable,
    bad_signature,
    ticket_refused,
    crypto_mismatch,
    forged_key,  // the peer's share is not the one that it had committed to
};

using qz::fail;
std::unexpected<Error> fail(ProtoError kind);

}  // namespace qz::proto
