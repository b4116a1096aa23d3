// An installer asks a running service to make room for it, and learns whether it does.
//
// Each service process serves a pipe of its own for this, to administrators only. The request is the marker and a
// nonce, 32 bytes; the answer the same again (the service ends), or zeros in place of the marker (it is busy). With the
// other marker nothing follows from a yes.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/processes.h"

namespace qz::lifecycle {

inline constexpr std::string_view seal_marker = "QZ-INSTALL-GATE!", question_marker = "QZ-INSTALL-FREE?";
std::string barrier_pipe(std::uint32_t process);

// 16 random bytes, never all zero.
Result<ByteArray<16>> new_launch_transaction();

enum class Seal {
    yielded,     // the service ends, or has ended
    no_barrier,  // it has no such pipe: a program that cannot be asked, and may be ended
};
inline constexpr int service_is_busy = 22001;  // the code of that failure
// Blocks, for up to half a minute with a service that doesn't answer. A busy one is a failure at once.
Result<Seal> request_install_seal(const platform::Process& service);
// Whether it would refuse now. One of an earlier version doesn't say.
bool is_busy(const platform::Process& service);

// Ends a program without a barrier. One that this process may not end is only logged.
Result<> terminate_legacy_host(const platform::Process& host);

}  // namespace qz::lifecycle
