// What the programs of this PC ask about their updates. This service has no source of updates yet: nothing new is ever
// found, and there is nothing to install or to try again.
#include "channel/replies.h"
#include "host/commands/commands.h"

namespace qz::host {

namespace {

const event::UpdateNotice& notice_for(const Host& host, const HostCmd& from) {
    return host.updates[std::size_t(from.role) - 1];
}

}  // namespace

void run(Host& host, const HostCmd& from, command::UpdateCheck&) { from.program->send(notice_for(host, from)); }
void run(Host& host, const HostCmd& from, command::UpdateApply&) { from.program->send(notice_for(host, from)); }
void run(Host& host, const HostCmd& from, command::HelloUpdateRetry& wish) {
    from.answer(update_retry::Reply{notice_for(host, from).component, std::move(wish.text), false});
}

}  // namespace qz::host
