#include "host/commands/commands.h"

namespace qz::host {

namespace {

// These wait for this PC's disk, and for nothing else.
using Keeping =
    std::variant<command::SetAccessPassword, command::SetAccessFactor, command::AccessReset, command::SetPasswordRights,
                 command::SetAccessMode, command::SetAllowedDevices, command::SetIdleLimit, command::SetLockOnEnd,
                 command::SetFilePolicy, command::SetTunnelPolicy, command::SetSoundCapture, command::SetLanOnly,
                 command::SetLanAllow, command::SetLanDiscovery, command::SetLanDirect, command::SetLanPort,
                 command::SetAutoUpdate>;
template <class T>
constexpr bool only_keeps = requires {
    proto::IndexIn<T, Keeping>::value;
};

}  // namespace

void obey(Host& host, HostCmd cmd) {
    if (cmd.scope) host.seats.outgoing.focus(*cmd.scope);
    const auto command = cmd.command;
    std::visit(
        [&]<class T>(T& wish) {
            // The channel itself sees to all others.
            if constexpr (requires { run(host, cmd, wish); }) {
                if constexpr (std::is_void_v<decltype(run(host, cmd, wish))>) {
                    run(host, cmd, wish);
                } else {
                    auto item = [cmd = std::move(cmd)](Host& host) {
                        return run(host, cmd, std::get<T>(*cmd.command));
                    };
                    only_keeps<T> ? host.keep(std::move(item)) : host.control(std::move(item));
                }
            }
        },
        *command);
}

}  // namespace qz::host
