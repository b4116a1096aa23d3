// Where the service decides whether it makes room for an installer. It does so only between sessions.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <variant>

#include "base/clock.h"
#include "platform/files.h"

namespace qz::lifecycle {

// One for each service process, on its loop thread. Once it has told an installer yes it is sealed for good: the host
// ends, and with it the service.
class InstallationGate {
public:
    // The host: answers an installer that waits. True: stop now.
    bool decide(bool busy);
    bool sealed() const { return std::holds_alternative<Sealed>(phase_); }

    // An update that is about to start an installer of its own: until it is over no other one is let in.
    // Gives the `attempt` for the two calls below; nothing when an installer is at work already.
    std::optional<std::uint64_t> begin_auto();
    void let_in(std::uint64_t attempt, std::uint32_t installer_process);
    void finish_auto(std::uint64_t attempt);

    // The barrier pipe: `reply` is told whether the service yields, unless the answer is there at once. It returns
    // false when nobody waits for it any more.
    using Reply = std::function<bool(bool yields)>;
    struct SealTicket {
        std::optional<bool> answer;
        std::uint64_t id = 0;  // for abandon_seal
    };
    SealTicket request_seal(std::uint32_t installer_process, Reply reply);
    void abandon_seal(std::uint64_t id);

private:
    struct Open {};
    struct Waiting {
        std::uint64_t id;
        Reply reply;
        Instant deadline;
    };
    struct AutoUpdate {
        std::uint64_t id;
        std::uint32_t installer = 0;
    };
    struct Sealed {};

    std::variant<Open, Waiting, AutoUpdate, Sealed> phase_;
    std::uint64_t auto_attempts_ = 0, seal_requests_ = 0;
};

// Whoever installs or removes the product holds this file of the install folder locked while it does. A removal takes
// it along.
inline constexpr char install_lock_name[] = ".qz-install.lock";
Result<platform::Handle> take_install_lock(const platform::Path& install_dir);
bool installation_complete(const platform::Path& install_dir);  // nobody holds it

}  // namespace qz::lifecycle
