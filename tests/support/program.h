// Another program that a test needs. It ends with the test, however that ends.
#pragma once
#include <cstdlib>
#include <string>

#include "platform/processes.h"

namespace qz::test {

// A line for the shell with one program in it. What that prints goes to `output`.
inline platform::Child start_program(const std::string& line, int output = -1) {
    auto child = platform::start({.program = "/bin/sh",
                                  .arguments = {"-c", "exec setpriv --pdeathsig KILL " + line + " 2>/dev/null"},
                                  .environment = platform::own_environment(),
                                  .output = output});
    if (!child) std::abort();
    return std::move(*child);
}

inline void end_program(platform::Child& child) {
    (void)child.kill();
    child.wait(std::chrono::seconds(10));
}

// Debian has PulseAudio or PipeWire, never both.
inline bool has_sound_server() { return std::system("command -v pulseaudio >/dev/null") == 0; }

}  // namespace qz::test
