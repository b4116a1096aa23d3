// The disk of the PC in the specialist's session.
#include "host/commands/commands.h"
#include "host/sessions/notices.h"

namespace qz::host {

namespace {

// The session with that PC, where it may be asked; else the specialist is told why not.
Seat* disk_seat(Host& host, const HostCmd& from, bool fits) {
    auto* seat = seat_of(host, from);
    const bool open = seat && seat->ready();
    if (open && fits) return seat;
    tell_admin(host, from.user(), open ? "Путь слишком длинный" : "Нет сеанса");
    return nullptr;
}

// The answer comes over the session. `question` is empty when its path is out of bounds; `again` is asked when no
// answer comes.
void ask_disk(Host& host, const HostCmd& from, const std::optional<Bytes>& question,
              const std::optional<Bytes>& again) {
    if (auto* seat = disk_seat(host, from, question && again)) seat->files.ask_disk(*question, *again);
}
void ask_disk(Host& host, const HostCmd& from, const std::optional<Bytes>& question) {
    ask_disk(host, from, question, question);
}
// A change is answered with what its folder has then.
void change_disk(Host& host, const HostCmd& from, const std::optional<Bytes>& request, std::string_view path) {
    ask_disk(host, from, request, proto::disk_ask(transfer::parent_disk(path)));
}

}  // namespace

void run(Host& host, const HostCmd& from, command::DiskList& wish) { ask_disk(host, from, proto::disk_ask(wish.path)); }
void run(Host& host, const HostCmd& from, command::Pull& wish) {
    if (auto* seat = disk_seat(host, from, proto::disk_pull(wish.remote).has_value())) seat->files.fetch(wish.remote);
}
void run(Host& host, const HostCmd& from, command::DiskRemove& wish) {
    change_disk(host, from, proto::disk_remove(wish.path), wish.path);
}
void run(Host& host, const HostCmd& from, command::DiskRename& wish) {
    change_disk(host, from, proto::disk_rename(wish.from, wish.to), wish.from);
}

}  // namespace qz::host
