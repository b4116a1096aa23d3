// Why an installer failed: it tells whoever started it, over a pipe of that program. The pipe is named by a ticket on
// the installer's command line.
#pragma once
#include <string>
#include <vector>

#include "platform/pipes.h"

namespace qz::lifecycle {

// So begins the report when the service runs already, and only something beside it failed.
inline constexpr std::string_view service_works = "комплект уже зафиксирован, служба подтвердила Running и готовность";

// The end of the program that starts the installer.
class InstallReport {
public:
    static Result<InstallReport> open(Loop& loop);

    const std::string& argument() const { return argument_; }  // for the installer's command line
    // After the installer has ended; empty when it said nothing.
    Task<std::string> read(std::uint32_t installer_process);

private:
    InstallReport(platform::PipeServer pipe, std::string argument)
        : pipe_(std::move(pipe)), argument_(std::move(argument)) {}
    platform::PipeServer pipe_;
    std::string argument_;
};

// The installer's end. Without exactly one valid ticket among its arguments nobody is told.
void report_install_failure(const std::vector<std::string>& arguments, std::string_view text);

}  // namespace qz::lifecycle
