// Commands of the peer, run as the person at this PC.
#pragma once
#include "terminal/session.h"

namespace qz::terminal {

// Without input, with the least environment that programs need, and with limits on processes and memory. Fails when
// `who` is no longer the one logged on in that session, or isn't at the ordinary desktop.
Result<std::unique_ptr<Command>> start_command(const proto::terminal::Run& run, const platform::WindowIdentity& who);

// A text as PowerShell takes it whole, whatever characters it has: UTF-16 in base64.
std::string encoded_command(std::string_view text);

}  // namespace qz::terminal
