/*
 * Answers what devices ask about their sessions and pushes the consequences to the other end.
 * open() enters a session with the specialist at 0 and the target at 1, agree() tells both the
 * keys once, and seek() begins a numbered search for a path. When both ends have sent Punch they
 * get each other's addresses, or the relay if one of them wants no direct path; limit_search()
 * turns to the relay when no PathLive came in time. A later PathDown begins the next search.
 */
#include "servers/sessions.h"

#include <fmt/format.h>

#include "diag/tasks.h"
#include "platform/random.h"

namespace qz::servers {

namespace wire = proto::wire;

namespace {

constexpr auto direct_limit = 4s;  // from the exchange of addresses to a live path
constexpr auto naming_limit = 5s;  // for a device that signed in again to name the sessions that it still has
constexpr auto invitation_life = 600;
constexpr char no_direct_road[] = "192.0.2.1:9";  // the one address of a device that wants the relay

const Wire unknown() { return wire::Failure{"сеанс не найден"}; }

}  // namespace

// An unknown session and a device that is no end of it give the same empty Place. The pointer in a
// Place is good until the session is erased; other insertions do not move it.
Sessions::Place Sessions::find(const Device& device, const std::string& session_id) {
    const auto found = sessions_.find(session_id);
    if (found != sessions_.end())
        for (int end : {0, 1})
            if (found->second.ends[end].device == &device) return {&found->second, end};
    return {};
}

test::RoughRoad* Sessions::road(const std::string& session_id) {
    const auto found = sessions_.find(session_id);
    return found == sessions_.end() ? nullptr : found->second.road.get();
}

void Sessions::set_faults(test::RoadFaults faults) {
    roads = faults;
    for (auto& [id, session] : sessions_)
        if (session.road) session.road->set_faults(faults);
}

// The stamp does two things: the next PathDown is taken as naming the session, and an end that
// still has its stamp after naming_limit is dropped.
void Sessions::resume(Device& device) {
    for (auto& [id, session] : sessions_)
        for (auto& end : session.ends)
            if (end.device == &device) end.resumed = Clock::now();
    spawn(loop_, "resumed sessions", drop_forgotten(device));
}

// Who came back without them has lost them: it was started anew.
Task<> Sessions::drop_forgotten(Device& device) {
    co_await pause_for(naming_limit);
    std::vector<std::string> forgotten;
    // The age matters when a device signs in twice: at 0 s and again at 3 s, the first check at 5
    // s finds a stamp 2 s old and leaves it to the second.
    for (const auto& [id, session] : sessions_)
        for (const auto& end : session.ends)
            if (end.device == &device && end.resumed && elapsed(*end.resumed) >= naming_limit) forgotten.push_back(id);
    // Only now, because end() erases from the map that the loop above walks through.
    for (const auto& id : forgotten) end(device, id, "ПК перезапущен");
}

template <class Message>
Wire Sessions::pass_on(Device& device, const Message& message) {
    const auto place = find(device, message.session_id);
    if (!place) return unknown();
    place.other().tell(Message(message));
    return wire::HeartbeatAck{};
}

Wire Sessions::on(Device& device, const wire::NameClaim& claim) {
    device.specialist_name = claim.name;
    return wire::HeartbeatAck{};
}

Wire Sessions::on(Device& device, const wire::Connect& request) {
    const auto stand_in = crime.stand_ins.find(request.public_id);
    Device* target = devices_.find(stand_in == crime.stand_ins.end() ? request.public_id : stand_in->second);
    if (!target || !target->pushes) return wire::ConnectRejected{"ПК не в сети"};
    if (target == &device) return wire::ConnectRejected{"это номер этого ПК"};
    return open(device, *target, nullptr);
}

Wire Sessions::open(Device& specialist, Device& target, const Session* invited_from) {
    // The argument of value_or is worked out in either case, so the count also rises when
    // crime.session gives the name.
    const auto id = crime.session.value_or(
        fmt::format("s{}-{:016x}", ++count_, load_le<std::uint64_t>(platform::random_bytes<8>()->data())));
    auto& session = sessions_[id] = {.id = id, .ends = {{{.device = &specialist}, {.device = &target}}}};
    const bool by_password = target.password_set;
    // invited_from points into sessions_; a new entry in a std::map leaves it where it is.
    if (invited_from)
        target.tell(wire::InviteNote{id, invited_from->id, invited_from->ends[0].device->specialist_name});
    wire::Incoming call{id, specialist.specialist_name, specialist.number, !by_password, {}};
    if (crime.introduces) crime.introduces(call);
    target.tell(call);
    // With late_keys the keys wait for seek(), which runs at once for a target with a password and
    // otherwise after its Consent.
    if (!late_keys) agree(session);
    if (by_password) seek(session);
    return wire::SessionOpened{id, by_password, !by_password, {}};
}

Wire Sessions::on(Device& device, const wire::InviteCreate& request) {
    const auto place = find(device, request.session_id);
    if (!place) return unknown();
    // Padded to six digits: 4000123 leaves 123, which becomes 000123.
    const auto code = fmt::format("{:06}", load_le<std::uint32_t>(platform::random_bytes<4>()->data()) % 1'000'000);
    invitations_[code] = request.session_id;
    return wire::InviteCreated{SecretText(code), invitation_life};
}

Wire Sessions::on(Device& device, const wire::InviteJoin& request) {
    const auto invitation = invitations_.find(request.code.reveal());
    const auto session = invitation == invitations_.end() ? sessions_.end() : sessions_.find(invitation->second);
    if (session == sessions_.end()) return wire::Failure{"приглашение не найдено"};
    // The newcomer gets a session of his own with the same target; the one he was invited from
    // goes on.
    return open(device, *session->second.ends[1].device, &session->second);
}

Wire Sessions::on(Device& device, const wire::Consent& answer) {
    const auto place = find(device, answer.session_id);
    if (!place) return unknown();
    if (!answer.allow) return end(device, answer.session_id, "в подключении отказано");
    // A search number of 0 means none has begun, so a repeated Consent does not start another.
    if (place.session->search == 0) seek(*place.session);
    return wire::HeartbeatAck{};
}

Wire Sessions::on(Device& device, const wire::Hangup& request) {
    return end(device, request.session_id, "другая сторона завершила сеанс");
}

Wire Sessions::end(Device& device, const std::string& session_id, const std::string& reason) {
    const auto place = find(device, session_id);
    if (!place) return unknown();
    // Told before the erase, which takes the Place's session away.
    place.other().tell(wire::Revoke{session_id, reason});
    sessions_.erase(session_id);
    return wire::HeartbeatAck{};
}

Wire Sessions::on(Device&, const wire::Access&) { return wire::HeartbeatAck{}; }
Wire Sessions::on(Device&, const wire::AccessFail&) { return wire::HeartbeatAck{}; }
Wire Sessions::on(Device& device, const wire::ShareCommit& commit) {
    return crime.refuses_commitments ? Wire(wire::Failure{wire::unknown_request}) : pass_on(device, commit);
}
Wire Sessions::on(Device& device, const wire::KeyShare& share) { return pass_on(device, share); }
Wire Sessions::on(Device& device, const wire::RelayData& data) { return pass_on(device, data); }

void Sessions::agree(Session& session) {
    if (std::exchange(session.agreeing, true)) return;
    wire::AgreeKey keys{session.id, session.ends[0].device->key, session.ends[1].device->key};
    if (crime.swaps_keys) crime.swaps_keys(keys);
    for (const auto& end : session.ends) end.device->tell(keys);
}

// The new number makes the timer of an earlier search harmless and gives the relay a new round.
// Addresses are forgotten, so both ends have to send Punch again.
void Sessions::seek(Session& session) {
    ++session.search;
    session.searching = true;
    for (auto& end : session.ends) {
        end.addresses.reset();
        end.device->tell(wire::SeekPath{session.id});
    }
    agree(session);
}

Wire Sessions::on(Device& device, const wire::Punch& punch) {
    const auto place = find(device, punch.session_id);
    if (!place) return unknown();
    auto& session = *place.session;
    auto& addresses = session.ends[place.end].addresses.emplace(punch.addrs);
    // An end may not know its own address: the seven characters before the colon give way to the
    // address the server knows for the device, and the port stays.
    for (auto& address : addresses)
        if (address.starts_with("0.0.0.0:")) address.replace(0, 7, device.ip);
    // The first of the two only waits; the second sets both going.
    if (!session.ends[1 - place.end].addresses) return wire::HeartbeatAck{};

    for (const auto& end : session.ends)
        if (*end.addresses == std::vector<std::string>{no_direct_road}) {
            use_relay(session);
            return wire::HeartbeatAck{};
        }
    if (roads) session.road = std::make_unique<test::RoughRoad>(loop_, *roads);
    for (int end : {0, 1}) {
        auto others = *session.ends[1 - end].addresses;
        // Each end is given its own side of the road instead of the other's real addresses.
        if (session.road) others = {fmt::format("127.0.0.1:{}", session.road->address(end).port())};
        session.ends[end].device->tell(wire::Peer{session.id, std::move(others)});
    }
    // The id and the number go along, not a reference: the session may have ended before the time
    // is up.
    spawn(loop_, "search", limit_search(session.id, session.search));
    return wire::HeartbeatAck{};
}

Task<> Sessions::limit_search(std::string session_id, unsigned search) {
    co_await pause_for(direct_limit);
    const auto found = sessions_.find(session_id);
    if (found != sessions_.end() && found->second.search == search && found->second.searching) use_relay(found->second);
}

void Sessions::use_relay(Session& session) {
    // From here on the timer does nothing and a late PathLive is only acknowledged.
    session.searching = false;
    for (const auto& end : session.ends) end.device->tell(wire::UseRelay{session.id});
}

Wire Sessions::on(Device& device, const wire::PathLive& live) {
    const auto place = find(device, live.session_id);
    if (!place) return unknown();
    // Only the first report of a search is passed on.
    if (std::exchange(place.session->searching, false)) place.other().tell(wire::PathLive{live.session_id});
    return wire::HeartbeatAck{};
}

Wire Sessions::on(Device& device, const wire::PathDown& down) {
    const auto place = find(device, down.session_id);
    if (!place) return unknown();
    if (elsewhere) return *std::exchange(elsewhere, std::nullopt);
    // Who comes back in the middle of a search has missed its beginning.
    const bool named = std::exchange(place.session->ends[place.end].resumed, {}).has_value();
    // Without a stamp, a PathDown starts a search when none is running and is ignored during one,
    // as when both ends report the same loss. With a stamp it is the reverse: outside a search it
    // only names the session.
    if (named == place.session->searching) seek(*place.session);
    return wire::HeartbeatAck{};
}

Wire Sessions::on(Device& device, const wire::WantRelay& request) {
    const auto place = find(device, request.session_id);
    if (!place) return unknown();
    // The search number is the round, so two ends meet at the relay only with tickets from the
    // same search.
    return wire::RelayTicket{request.session_id, "localhost", relay_.port(),
                             SecretBytes(relay_.issue(request.session_id, place.session->search, place.end))};
}

}  // namespace qz::servers
