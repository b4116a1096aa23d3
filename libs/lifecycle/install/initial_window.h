// The window that started the installer. It proves itself by a pipe, which a ticket on the command line names.
#pragma once
#include <string_view>

#include "base/loop.h"
#include "platform/pipes.h"
#include "records/window_target.h"

namespace qz::install {

struct InitialWindow {
    platform::Process process;
    platform::Pipe pipe;  // open as long as the installer works
    records::WindowTarget target;

    // Also after it was found: it is still open, and its person still the same.
    Result<> confirm() const;
};

// "<process>-<when it started, ns after the start of the PC>-<32 digits>". It must run the very program of the
// installer.
Result<InitialWindow> find_initial_window(Loop& loop, std::string_view ticket);

}  // namespace qz::install
