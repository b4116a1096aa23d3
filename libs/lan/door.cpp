#include "lan/door.h"

#include <algorithm>

#include "base/text.h"
#include "lan/sockets.h"
#include "lan/trust.h"
#include "proto/errors.h"
#include "state/policies.h"

namespace qz::lan {
namespace {

constexpr std::size_t most_pending = 1000;
constexpr auto reveal_limit = 10s;  // a dialling PC gives up after 5 s
constexpr std::size_t most_opened = 1000;

constexpr auto no_place = "на ПК уже три сеанса";
constexpr auto not_started = "сеанс не начался";

std::string label_of(const Endpoint& from, std::string_view name) {
    auto shown = person_name(name);
    return shown.empty() ? from.address().to_string() : shown;
}

std::unexpected<Error> ignore() { return fail("", LanDoor::ignored); }

}  // namespace

Result<std::shared_ptr<PasswordGuard>> LanDoor::admit(const std::string& session_id, const PublicKey& device_key,
                                                      House house) {
    if (std::ranges::count(opened_, session_id)) return ignore();
    if (!acl_allows(load_acl(state_dir_), device_fingerprint(device_key)))
        return fail("устройство не в списке разрешённых", not_listed);
    if (!house.has_password) return fail("на том ПК не задан пароль доступа", no_password);
    auto guard = book.peer(device_key, is_known_device(state_dir_, device_key));
    if (!may_try(*guard)) return fail(std::string(locked_out));
    return guard;
}

void LanDoor::note_opened(const std::string& session_id) {
    opened_.push_back(session_id);
    if (opened_.size() > most_opened) opened_.pop_front();
}

bool LanDoor::expects(std::string_view session_id) const {
    return std::ranges::any_of(pending_,
                               [&](const Pending& peer) { return peer.request.message.session_id == session_id; });
}

Result<Bytes> LanDoor::on_commit(const From<CommitRequest>& request, House house) {
    const auto& [from, commit, own] = request;
    std::erase_if(pending_, [](const Pending& peer) { return elapsed(peer.since) >= reveal_limit; });
    for (const auto& peer : pending_)
        if (peer.request.message.session_id == commit.session_id) {
            if (peer.request.from != from || peer.request.message.device_key != commit.device_key) return ignore();
            return peer.answer;
        }
    auto guard = admit(commit.session_id, commit.device_key, house);
    if (!guard) return fail(guard.error());
    if (!house.has_place) return fail(no_place);
    auto half = LanHalf::make(key_, commit.session_id);
    if (!half) return fail(not_started);
    // Anybody can begin exchanges and leave them, also with another's address and key: the oldest gives way, long after
    // a peer has shown its share.
    if (pending_.size() >= most_pending) pending_.erase(pending_.begin());
    const auto answer = encode(CommitAnswer{commit.session_id, half->device_key, half->commitment()});
    pending_.push_back({request, std::move(*half), std::move(*guard), answer, Clock::now()});
    return answer;
}

Result<LanSession> LanDoor::on_reveal(const From<Reveal>& reveal, House house) {
    const auto& [from, message, own] = reveal;
    const auto found = std::ranges::find_if(pending_, [&](const Pending& peer) {
        return peer.request.from == from && peer.request.message.session_id == message.session_id;
    });
    if (found == pending_.end()) return ignore();
    const auto peer = std::move(*found);
    pending_.erase(found);
    const auto& commit = peer.request.message;

    const bool kept = proto::lan_commitment_matches(as_bytes(commit.session_id), commit.device_key, message.share.share,
                                                    commit.commitment);
    const auto key = finish(peer.half, false, commit.device_key, message.share);
    if (!kept || !key) return fail("половинка не сошлась с обязательством");
    if (!house.has_place) return fail(no_place);
    auto socket = any_port(loop_.get_executor(), own, from);
    if (!socket) return fail(not_started);
    note_opened(commit.session_id);
    const auto port = socket->local_endpoint().port();
    return LanSession{
        .session_id = commit.session_id,
        .label = label_of(from, commit.name),
        .path = link::PathFollower::lan(std::move(*socket), from, commit.session_id, *key, false),
        .seat = {.peer = from,
                 .own = own,
                 .peer_key = commit.device_key,
                 .code = lan_code_digits_v2(*key, commit.session_id, {commit.device_key, message.share.share},
                                            peer.half.keys()),
                 .guard = peer.guard,
                 .answer = encode(RevealAnswer{commit.session_id, peer.half.signed_share(), port, true})}};
}

Result<LanSession> LanDoor::on_one_step(const From<OneStepRequest>& request, House house) {
    const auto& [from, message, own] = request;
    if (!proto::verify_key_share(message.device_key, as_bytes(message.session_id), message.share.share,
                                 message.share.signature))
        return ignore();
    auto guard = admit(message.session_id, message.device_key, house);
    if (!guard) return fail(guard.error());
    if (!house.has_place) return fail(no_place);
    const auto half = LanHalf::make(key_, message.session_id);
    const auto key = half ? finish(*half, false, message.device_key, message.share) : fail(half.error());
    auto socket = any_port(loop_.get_executor(), own, from);
    if (!key || !socket) return fail(not_started);
    note_opened(message.session_id);
    const auto port = socket->local_endpoint().port();
    return LanSession{.session_id = message.session_id,
                      .label = label_of(from, message.name),
                      .path = link::PathFollower::lan(std::move(*socket), from, message.session_id, *key, false),
                      .seat = {.peer = from,
                               .own = own,
                               .peer_key = message.device_key,
                               .code = lan_code_digits(*key),
                               .guard = std::move(*guard),
                               .answer = encode(OneStepAnswer{message.session_id, half->device_key,
                                                              half->signed_share(), port, true})}};
}

bool is_repeat(const LanSeat& seat, const Endpoint& from) { return seat.guard && seat.peer == from; }

CodeCheck check_code(LanSeat& seat, const From<CheckCode>& code) {
    if (seat.code_confirmed || code.from.address() != seat.peer.address()) return CodeCheck::ignored;
    seat.code_confirmed = code.message.code == seat.code;
    return seat.code_confirmed ? CodeCheck::confirmed : CodeCheck::wrong;
}

}  // namespace qz::lan
