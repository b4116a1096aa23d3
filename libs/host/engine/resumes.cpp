#include "host/engine/resumes.h"

#include "host/sessions/access.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/packet.h"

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
    auto made = open_seat(host, opened.session_id);
    auto& seat = *made;
    seat.outgoing_to = resume.peer;
    seat.user = resume.user;
    seat.specialist_name = std::move(name);
    seat.access.password_required = opened.needs_password;
    seat.clipboard.since = 0;
    if (!host.seats.outgoing.push(std::move(made))) return host.tell_server(wire::Hangup{opened.session_id});
    queue_bound_access(seat, resume.access.clone());
    start_receiving(host, seat);
    fanout_admin(host.programs, seat.user,
                 event::SeatStatus{seat.session, false, false,
                                   card(host, admin_title, fmt::format("{}\nПодключение восстановлено", resume.peer))});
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
            host.tell_server(wire::Hangup{opened->session_id});
    } else if (const auto* failure = answer ? std::get_if<wire::Failure>(&*answer) : nullptr; failure && resume) {
        host.book.clear_session(session);
        notify_admin(host, user, failure->reason);
    }
}

}  // namespace

void try_resume(Host& host) {
    auto& resumes = host.book.resumes;
    if (resumes.empty() || host.net.resuming) return;
    auto& resume = resumes.front();
    if (!host.book.record_of(resume)) {
        resumes.erase(resumes.begin());
        return;
    }
    const auto now = Clock::now();
    const auto rule = rule_of(resume);
    const auto waited = elapsed(resume.planned, now);
    if (waited >= rule.until || resume.tries >= rule.tries) {
        if (!host.seats.outgoing.first(resume.user)) tell_admin(host, resume.user, rule.given_up);
        return host.book.clear_session(std::string(resume.session));
    }
    const bool back = std::ranges::any_of(host.seats.outgoing, [&](const SeatPtr& seat) {
        return seat->outgoing_to == resume.peer && seat->user == resume.user;
    });
    if (back || waited < rule.from || now < resume.due) return;
    ++resume.tries;
    resume.due = now + rule.pause;
    host.net.resuming = true;
    host.control([session = resume.session, peer = resume.peer, user = resume.user](Host& host) {
        return ask(host, session, peer, user);
    });
}

}  // namespace qz::host
