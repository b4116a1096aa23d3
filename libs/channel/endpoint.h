// Where the service of this PC is reached by its programs: a pipe, or loopback TCP in console mode.
#pragma once
#include <string>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/places.h"

namespace qz {

// What a program shows to be let in. The service writes it into its state folder, where the PC's users may read it.
using GatePass = ByteArray<32>;
// Fails with the text for the user.
Result<GatePass> read_pass(const platform::Path& file);

// "-" and the name of this copy of the system (QZ_INSTANCE), empty for the usual one. It keeps several copies on one
// PC apart.
std::string instance_suffix();
// The pipe on which the service listens.
std::string pipe_name();

struct Endpoint {
    std::string pipe;    // empty: `tcp`
    std::string tcp;     // "127.0.0.1:5000"
    GatePass pass{};     // of the TCP service. For the pipe it is read at each connection
    bool admin = false;  // what the program is, where the service can't see it (TCP)
};
// From the environment; fails with the text for the user.
Result<Endpoint> resolve_endpoint();

}  // namespace qz
