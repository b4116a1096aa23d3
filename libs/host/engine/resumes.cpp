#include "host/engine/resumes.h"

#include "host/commands/tunnels.h"
#include "host/sessions/access.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "proto/pc_number.h"

namespace qz::host {

namespace {

namespace wire = proto::wire;

struct Rule {
    Clock::duration from, until;  // after the resume was planned
    Clock::duration pause;        // from one try to the next
    std::uint8_t tries;
    const char* given_up;
};
Rule rule_of(const Resume& resume) {
    if (resume.kind == Resume::peer_restarts) return {15s, 180s, 30s, 6, "ПК не поднялся"};
    return {0s, 90s, 20s, 8, "Сеанс не удалось восстановить"};
}

void reopen(Host& host, Resume& resume, const wire::SessionOpened& opened, std::string name) {
    const auto visit = open_visit(host, opened, resume.peer, resume.user, std::move(name));
    if (!visit) return;
    auto& seat = **visit;
    const auto& record = *host.book.record_of(resume);
    seat.video_in.wanted_screen = record.screen;
    seat.was_with = record.device;
    seat.clipboard.copies = record.copies;
    queue_bound_access(seat, resume.access.clone());
    // The server gives sessions with PCs that sleep, too.
    const auto text = fmt::format("{}\nСвязь с тем ПК прервалась. Ждём, пока она вернётся", resume.peer);
    fanout_admin(host.programs, seat.user,
                 event::SeatStatus{seat.session, false, false, card(host, admin_title, text)});
    restore_forwards(host, resume.session, seat.session);
    host.book.moved(resume, seat.session);
    std::erase_if(host.book.resumes, [&](const Resume& each) { return &each == &resume; });
}

// A control item: what the server tells of the new session comes after it.
Task<> ask(Host& host, std::string session, std::string peer, std::uint32_t user) {
    const std::string name = host.account.name_of(user);
    const auto answer = co_await host.server.connect_named(std::move(peer), name);
    host.net.resuming = false;
    auto* resume = host.book.planned(session);
    if (const auto* opened = answer ? std::get_if<wire::SessionOpened>(&*answer) : nullptr) {
        if (resume)
            reopen(host, *resume, *opened, name);
        else
            decline(host, opened->session_id);
    } else if (const auto* failure = answer ? std::get_if<wire::Failure>(&*answer) : nullptr; failure && resume) {
        host.book.clear_session(session);
        notify_admin(host, user, failure->reason);
    }
}

}  // namespace

void go_on(Host& host, Seat& seat) {
    host.book.came_back(seat.session);
    if (!seat.was_with) return;
    if (seat.device() != seat.was_with) {
        host.forwards.follow(seat.session, {});  // to nowhere: end_forwards closes them
        seat.clipboard.copies = {};
        return;
    }
    tell_about(host, seat.about(), "Подключение восстановлено");
}

void try_resume(Host& host) {
    if (host.net.resuming) return;
    const auto now = Clock::now();
    auto& resumes = host.book.resumes;
    std::erase_if(resumes, [&](const Resume& resume) { return !host.book.record_of(resume); });
    const auto over = std::ranges::find_if(resumes, [&](const Resume& resume) {
        const auto rule = rule_of(resume);
        return elapsed(resume.planned, now) >= rule.until || resume.tries >= rule.tries;
    });
    if (over != resumes.end()) {
        const auto* open = host.seats.outgoing.by_id(over->session);
        const auto text = open && open->reachable() ? "ПК не перезагрузился" : rule_of(*over).given_up;
        tell_admin(host, over->user,
                   host.seats.outgoing.first(over->user)
                       ? fmt::format("{}: {}", proto::grouped_number(over->peer), text)
                       : text);
        return host.book.give_up(std::string(over->peer), over->user);
    }
    const auto next = std::ranges::find_if(resumes, [&](const Resume& resume) {
        return now >= resume.due && elapsed(resume.planned, now) >= rule_of(resume).from &&
               !host.seats.outgoing.by_id(resume.session);
    });
    if (next == resumes.end()) return;
    ++next->tries;
    next->due = now + rule_of(*next).pause;
    host.net.resuming = true;
    host.control([session = next->session, peer = next->peer, user = next->user](Host& host) {
        return ask(host, session, peer, user);
    });
}

}  // namespace qz::host
