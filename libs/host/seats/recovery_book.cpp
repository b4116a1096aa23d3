#include "host/seats/recovery_book.h"

#include "base/text.h"
#include "host/seats/seats.h"

namespace qz::host {

namespace {

constexpr auto first_pause = 2s;  // the server's own news come first
constexpr auto again = 20s;       // after a try that failed
constexpr auto restart = 15s;     // what a PC needs at least

// Sessions of the local network come back by no server's help.
bool stands_for(const Seat& seat, const std::string& session, const std::string& peer) {
    return !seat.lan && seat.session == session && seat.outgoing_to == peer;
}

}  // namespace

void RecoveryBook::begin(const std::string& session, std::string peer, std::uint32_t user) {
    auto& record = records_[session];
    record = {.access = {},
              .user = user,
              .peer = std::move(peer),
              .connects = record.connects + 1,
              .device = {},
              .screen = {},
              .lost = {}};
}

void RecoveryBook::cache_access(const Seat& seat, const SecretText& password) {
    const auto found = records_.find(seat.session);
    if (found == records_.end() || !stands_for(seat, seat.session, found->second.peer)) return;
    const auto& text = password.reveal();
    const bool usable = longer_than(text, 3) && !longer_than(text, 256);
    found->second.access = usable ? password.clone() : SecretText();
    found->second.device.reset();
    note(found->second, seat);
}

void RecoveryBook::share_access(const OutSeats& seats, const Seat& seat) {
    const auto found = records_.find(seat.session);
    if (found == records_.end() || !found->second.access.empty()) return;
    for (const auto& other : seats)
        if (const auto known = records_.find(other.session);
            known != records_.end() && !known->second.access.empty() && other.outgoing_to == seat.outgoing_to &&
            other.user == seat.user && other.proven_device() && other.proven_device() == seat.proven_device())
            return cache_access(seat, known->second.access);
}

void RecoveryBook::note(Record& record, const Seat& seat) {
    if (const auto& proof = seat.path.proof(); proof && !record.device) record.device = proof->device;
    record.screen = seat.video_in.pinned_screen;
}

void RecoveryBook::clear_session(const std::string& session) {
    records_.erase(session);
    std::erase_if(resumes, [&](const Resume& resume) { return resume.session == session; });
}

void RecoveryBook::give_up(const std::string& peer, std::uint32_t user) {
    std::erase_if(resumes, [&](const Resume& resume) { return resume.peer == peer && resume.user == user; });
}

bool RecoveryBook::plan(const Seat& seat, Resume::Kind kind) {
    const auto found = records_.find(seat.session);
    if (found == records_.end() || seat.over || !stands_for(seat, seat.session, found->second.peer)) return false;
    if (seat.visit.stage == Visit::asks_person) return false;  // nobody is asked twice by a service
    auto& record = found->second;
    if (record.access.empty()) return false;
    std::erase_if(resumes, [&](const Resume& resume) { return resume.session == seat.session; });
    note(record, seat);
    const auto now = Clock::now();
    const auto pause = kind == Resume::peer_restarts ? restart : record.lost ? again : first_pause;
    if (kind == Resume::peer_restarts)
        record.lost.reset();
    else if (!record.lost)
        record.lost = now;
    resumes.push_back({.peer = record.peer,
                       .session = seat.session,
                       .user = record.user,
                       .access = record.access.clone(),
                       .connects = record.connects,
                       .kind = kind,
                       .planned = record.lost.value_or(now),
                       .due = now + pause});
    return true;
}

void RecoveryBook::sweep(const OutSeats& seats) {
    std::erase_if(records_, [&](const auto& entry) {
        const auto& [session, record] = entry;
        const auto is_open = [&](const Seat& seat) { return !seat.over && stands_for(seat, session, record.peer); };
        const auto is_planned = [&](const Resume& resume) {
            return resume.session == session && record_of(resume) == &record;
        };
        return std::ranges::none_of(seats, is_open) && std::ranges::none_of(resumes, is_planned);
    });
}

RecoveryBook::Record* RecoveryBook::record_of(const Resume& resume) {
    const auto found = records_.find(resume.session);
    if (found == records_.end()) return nullptr;
    auto& record = found->second;
    return record.peer == resume.peer && record.connects == resume.connects ? &record : nullptr;
}

Resume* RecoveryBook::planned(std::string_view session) {
    const auto found = std::ranges::find(resumes, session, &Resume::session);
    return found != resumes.end() && record_of(*found) ? &*found : nullptr;
}

void RecoveryBook::came_back(const std::string& session) {
    if (const auto found = records_.find(session); found != records_.end()) found->second.lost.reset();
}

void RecoveryBook::moved(const Resume& resume, const std::string& new_session) {
    auto entry = records_.extract(resume.session);
    if (!entry) return;
    entry.key() = new_session;
    ++entry.mapped().connects;
    records_.insert(std::move(entry));
}

}  // namespace qz::host
