// Whose window a program of this PC is: the user and the very logon, so that a later one is never taken for it.
#pragma once
#include "platform/identity.h"
#include "platform/sessions.h"

namespace qz::platform {

struct WindowIdentity {
    std::uint32_t session;
    Sid sid;
    std::uint64_t logon;
    ByteArray<16> boot;

    bool operator==(const WindowIdentity&) const = default;
};

// Of a program that runs as `user`. Fails unless that is a person who is logged on: the service's own account, or
// root at another user's screen, is nobody's window.
Result<WindowIdentity> window_identity(std::uint32_t user);
// Of whoever is logged on in `session`.
Result<WindowIdentity> window_identity(const Session& session);

}  // namespace qz::platform
