// Installing the service from the window: this very program once more, as its installer and with all rights.
#pragma once
#include <optional>

#include "lifecycle/install_report.h"

namespace qz::desktop {

class RaisedInstaller {
public:
    // Asks the person for these rights. While an earlier one still works, it is waited for anew instead.
    void start();

    // How it went, once that is known: look again until then. What went wrong is in Russian, for the person.
    std::optional<Result<>> outcome();

private:
    struct Started {
        lifecycle::InstallReport report;
        std::optional<platform::PipeServer> window;  // by which the installer knows whose it is
        platform::Handle errors;                     // what it writes there
        platform::Child process;
    };
    static Result<Started> start(Loop& loop);
    Task<> follow();
    Task<Result<>> result();

    Loop loop_;  // runs while somebody looks
    std::optional<Started> started_;
    std::optional<Result<>> outcome_;
};

}  // namespace qz::desktop
