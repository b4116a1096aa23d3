// The disk of the PC in the specialist's session.
#include "host/commands/commands.h"

namespace qz::host {

namespace {

void say(Host& host, std::string_view text) { fanout_admin(host.eyes, event::Problem{std::string(text)}); }

// The answer comes over the session. `request` is empty when its path is out of bounds.
void ask_disk(Host& host, const HostCmd& from, const std::optional<Bytes>& request) {
    auto* seat = seat_of(host, from);
    if (!seat || !seat->views() || seat->access.peer_restricted) return say(host, "Нет сеанса");
    if (!request) return say(host, "Путь слишком длинный");
    seat->path.send_channel(proto::Channel::disk, *request);
}

}  // namespace

void run(Host& host, const HostCmd& from, command::DiskList& wish) { ask_disk(host, from, proto::disk_ask(wish.path)); }
void run(Host& host, const HostCmd& from, command::Pull& wish) { ask_disk(host, from, proto::disk_pull(wish.remote)); }
void run(Host& host, const HostCmd& from, command::DiskRemove& wish) {
    ask_disk(host, from, proto::disk_remove(wish.path));
}
void run(Host& host, const HostCmd& from, command::DiskRename& wish) {
    ask_disk(host, from, proto::disk_rename(wish.from, wish.to));
}

}  // namespace qz::host
