// What the programs of this PC ask about their updates.
#include "channel/replies.h"
#include "host/commands/commands.h"

namespace qz::host {

void run(Host& host, const HostCmd& from, command::UpdateCheck&) { host.updater.look(from.program); }
void run(Host& host, const HostCmd& from, command::UpdateApply&) { host.updater.install(from.program); }
void run(Host& host, const HostCmd& from, command::HelloUpdateRetry& wish) {
    const bool allowed = host.updater.may_retry(from.role, wish.text);
    from.answer(update_retry::Reply{std::uint8_t(from.role), std::move(wish.text), allowed});
}

}  // namespace qz::host
