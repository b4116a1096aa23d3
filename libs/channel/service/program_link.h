// Serves one connection of a local program, from its first frame to its end.
#pragma once
#include <functional>

#include "channel/endpoint.h"
#include "channel/service/host_cmd.h"

namespace qz {

// Takes what a program asks for, on the loop thread and without waiting; false once the host has ended.
using HostCommands = std::function<bool(HostCmd)>;

// Who is at the other end, as far as the system tells.
struct Caller {
    std::optional<Role> role;  // nothing over TCP: the first frame tells
    std::optional<platform::WindowIdentity> identity;
    std::uint32_t user = platform::own_user();
};

// Ends when the program leaves, breaks the rules or lets events pile up, or when the host has ended. To end it from
// outside, shut `stream` down.
Task<> serve_program(Stream& stream, Caller caller, const GatePass& gate, const HostCommands& host);

}  // namespace qz
