// What the programs of this PC ask about their updates.
#include "channel/replies.h"
#include "host/commands/commands.h"

namespace qz::host {

namespace {

// One that somebody has started by hand has no updater at work (engine/turn.cpp).
bool renews_itself(const Host& host, const HostCmd& from) {
    if (host.cfg.harden_state) return true;
    const auto component = std::uint8_t(from.role);
    auto notice = updates::no_offer(component, updates::installed(component));
    notice.state = event::UpdateNotice::failed;
    notice.note = "Эта служба запущена вручную и сама не обновляется";
    from.program->send(notice);
    return false;
}

}  // namespace

void run(Host& host, const HostCmd& from, command::UpdateCheck&) {
    if (renews_itself(host, from)) host.updater.look(from.program);
}
void run(Host& host, const HostCmd& from, command::UpdateApply&) {
    if (renews_itself(host, from)) host.updater.install(from.program);
}
void run(Host& host, const HostCmd& from, command::HelloUpdateRetry& wish) {
    const bool allowed = host.updater.may_retry(from.role, wish.text);
    from.answer(update_retry::Reply{std::uint8_t(from.role), std::move(wish.text), allowed});
}

}  // namespace qz::host
