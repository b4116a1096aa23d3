// Another program that a test needs. It ends with the test, however that ends.
#pragma once
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <utility>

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

// One that tells something once it is ready, by its output; the first word of that.
inline std::pair<platform::Child, std::string> start_and_hear(const std::string& line) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC)) std::abort();
    std::FILE* reply = fdopen(ends[0], "r");
    platform::Handle output(ends[1]);
    auto child = start_program(line, output.get());
    output = {};  // so that a program that ends early is not waited for
    char word[256];
    if (std::fscanf(reply, "%255s", word) != 1) std::abort();
    std::fclose(reply);
    return {std::move(child), word};
}

inline void end_program(platform::Child& child) {
    (void)child.kill();
    child.wait(std::chrono::seconds(10));
}

// Containers usually may not.
inline bool may_mount() { return std::system("unshare --mount mount -t tmpfs none /mnt 2>/dev/null") == 0; }

// Debian has PulseAudio or PipeWire, never both.
inline bool has_sound_server() { return std::system("command -v pulseaudio >/dev/null") == 0; }

}  // namespace qz::test
