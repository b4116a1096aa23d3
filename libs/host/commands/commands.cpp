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

// The session that a command names, if any.
template <class T>
std::string_view named_in(const T& wish) {
    if constexpr (requires { wish.session; })
        return wish.session;
    else if constexpr (requires { wish.scope; })
        return wish.scope;
    else
        return {};
}

}  // namespace

void obey(Host& host, HostCmd cmd) {
    const auto is_strangers = [&](std::string_view session) {
        const auto* seat = host.seats.outgoing.by_id(session);
        return seat && !cmd.program->may_see(seat->user);
    };
    if (cmd.scope && is_strangers(*cmd.scope)) return;
    if (cmd.scope) host.seats.outgoing.focus(*cmd.scope);
    const auto command = cmd.command;
    std::visit(
        [&]<class T>(T& wish) {
            if (is_strangers(named_in(wish))) return;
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
