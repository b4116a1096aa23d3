#include "host/commands/commands.h"

namespace qz::host {

void obey(Host& host, HostCmd cmd) {
    if (cmd.scope) host.seats.outgoing.focus(*cmd.scope);
    const auto command = cmd.command;
    std::visit(
        [&]<class T>(T& wish) {
            // The channel itself sees to all others.
            if constexpr (requires { run(host, cmd, wish); }) {
                if constexpr (std::is_void_v<decltype(run(host, cmd, wish))>)
                    run(host, cmd, wish);
                else
                    host.control(
                        [cmd = std::move(cmd)](Host& host) { return run(host, cmd, std::get<T>(*cmd.command)); });
            }
        },
        *command);
}

}  // namespace qz::host
