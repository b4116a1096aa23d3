// The sessions of this PC: who is logged on at which display, and which of them is at the PC's own screen.
//
// They come from a table that the service manager writes (set_sessions). Without one there is a single session:
// this user at the X display that the environment names.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace qz::platform {

struct Session {
    std::uint32_t id = 1;               // never 0: services run there, without a screen
    std::optional<std::uint32_t> user;  // nothing: the sign-in screen
    std::uint32_t owner = 0;            // whose programs run there, also at the sign-in screen
    std::uint64_t logon = 1;            // never 0, and another one at every logon
    bool console = true;
    bool locked = false;
    std::map<std::string, std::string> environment;  // what its programs need to find display and sound

    std::string display() const;  // such as ":0"; empty: none
    // What receives the keyboard: "Default", or "Winlogon" while the session is locked or nobody is logged on.
    std::string desktop() const { return locked || !user ? "Winlogon" : "Default"; }
    bool operator==(const Session&) const = default;
};

std::vector<Session> sessions();
std::optional<Session> console_session();  // nobody is logged on there when it has no user
std::optional<Session> find_session(std::uint32_t id);
// Where `user` is logged on, the console before others.
std::optional<Session> session_of_user(std::uint32_t user);

// The number of the session that this process runs in; 0: started as a service, or without a display.
std::uint32_t own_session();

// Replaces the table; a session that is not in it has ended.
Result<> set_sessions(std::span<const Session> sessions);
void forget_sessions();  // there is no table any more

// Another one after each start of the PC, never all zero.
Result<ByteArray<16>> boot_id();

}  // namespace qz::platform
