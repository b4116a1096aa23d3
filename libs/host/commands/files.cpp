// Files that the programs of this PC send. The specialist's goes to the PC that he works on, the one of the person here
// to everybody who works on this PC.
#include "host/commands/commands.h"
#include "host/sessions/access.h"
#include "host/sessions/notices.h"

namespace qz::host {

namespace {

constexpr std::size_t most_sends = 4;

void say(Host& host, const HostCmd& from, std::string_view text) {
    from.role == Role::Admin ? tell_admin(host, from.user(), text) : tell_client(host, text);
}

std::vector<Seat*> peers_of(Host& host, const HostCmd& from) {
    std::vector<Seat*> peers;
    if (from.role == Role::Admin) {
        if (auto* seat = seat_of(host, from)) peers.push_back(seat);
    } else {
        for (auto& seat : host.seats.incoming) peers.push_back(&seat);
    }
    std::erase_if(peers, [](const Seat* seat) { return !seat->ready(); });
    return peers;
}

// A specialist with several windows gets a file once.
void leave_one_of_each(std::vector<Seat*>& peers) {
    std::erase_if(peers, [all = peers](const Seat* seat) {
        return std::ranges::any_of(all, [&](const Seat* other) { return seat->is_left_for(*other); });
    });
}

}  // namespace

void run(Host& host, const HostCmd& from, command::SendFile& wish) {
    const auto name = proto::sent_name(wish.path);
    auto peers = peers_of(host, from);
    std::erase_if(peers, [](const Seat* seat) { return !seat->files.may_send(); });
    leave_one_of_each(peers);
    if (peers.empty()) return say(host, from, "Нет сеанса, принимающего файл");

    std::size_t sends = peers.size();
    host.seats.each([&, user = peers.front()->user](const Seat& seat) {
        if (seat.user == user) sends += seat.files.sending();
    });
    if (sends > most_sends) return say(host, from, "Уже идут передачи файлов");
    if (std::ranges::any_of(peers, [](const Seat* seat) { return seat->files.sending(); }))
        return say(host, from, "Этой стороне уже передаётся файл — дождитесь окончания");
    for (auto* seat : peers) seat->files.send(name, wish.path, rights_of(from));
}

void run(Host& host, const HostCmd& from, command::CancelSend& wish) {
    const auto name = proto::sent_name(wish.name);
    // In every session of his, also in one that has no road just now: then above all people give up.
    const auto cancel = [&](Seat& seat) {
        if (from.program->follows(seat.about())) seat.files.cancel(name);
    };
    if (from.role == Role::Admin)
        std::ranges::for_each(host.seats.outgoing, cancel);
    else
        std::ranges::for_each(host.seats.incoming, cancel);
}

void run(Host& host, const HostCmd& from, command::FileToSpecialist& wish) {
    if (wish.data.empty() || wish.data.size() > proto::file::max_size)
        return say(host, from, "Файл пустой или больше 700 КБ. Большой файл отдаёт кнопка «Раздать».");
    auto peers = peers_of(host, from);
    std::erase_if(peers, [&](Seat* seat) {
        return !seat->viewer() && !policy_gate(host, *seat, proto::policy::Action::files_out, Refuse::aloud);
    });
    leave_one_of_each(peers);
    for (auto* seat : peers) {
        if (seat->files.sending_content())
            say(host, from, "Этой стороне уже передаётся файл — дождитесь окончания");
        else
            seat->files.send(wish.name, wish.data);
    }
}

void run(Host& host, const HostCmd& from, command::Put& wish) {
    auto* seat = seat_of(host, from);
    if (!seat || !seat->ready() || !seat->files.may_send()) return say(host, from, "Нет сеанса");
    seat->files.put({wish.remote, wish.local, rights_of(from)});
}

// The clipboard is that of whoever is at the screen.
void run(Host& host, const HostCmd& from, command::SetClipboardSend& wish) {
    if (from.program->speaks_for_this_pc()) host.clipboard.to_viewed = wish.on;
}

}  // namespace qz::host
