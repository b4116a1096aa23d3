// How a path agrees on the session's key with the peer, through the control server. Each side commits to its key share
// before either shows it, so that whoever passes the messages on can't choose his own to fit.
#include "link/path_state.h"
#include "proto/errors.h"

namespace qz::link {

using namespace proto::wire;

static constexpr auto commit_limit = 5s;  // an older server may not answer a commitment at all

PathFollower::State::Reaction PathFollower::State::on(AgreeKey push) {
    if (push.session_id == session_id && (agreement || sealer)) co_return PathOutcome::unchanged;
    const bool initiator = setup.is_initiator;
    if (setup.device.public_key != (initiator ? push.initiator_public : push.target_public))
        co_return proto::fail(proto::crypto_mismatch);
    const auto key = proto::make_ephemeral_key();
    if (!key) co_return fail(key.error());
    auto signature = setup.device.sign(proto::key_share_bytes(as_bytes(push.session_id), key->share));
    if (!signature) co_return fail(signature.error());

    session_id = std::move(push.session_id);
    sealer.reset();
    peer_commitment.reset();
    proof.reset();
    const auto answer = co_await within(
        commit_limit, tell(ShareCommit{session_id, proto::share_commitment(as_bytes(session_id), key->share)}));
    if (closed) co_return fail("сеанс закрыт");
    const bool unknown = !answer || (!*answer && answer->error().text == unknown_request);
    if (!unknown && !*answer) co_return fail(answer->error());

    agreement = {*key, std::move(*signature), initiator ? push.target_public : push.initiator_public, !unknown};
    if (const auto early = std::exchange(early_commitment, {}); early && early->session_id == session_id)
        peer_commitment = {early->commitment, true};
    co_return co_await progress();
}

PathFollower::State::Reaction PathFollower::State::on(ShareCommit push) {
    if (sealer) co_return PathOutcome::unchanged;
    if (!agreement || push.session_id != session_id) {
        early_commitment = std::move(push);
        co_return PathOutcome::unchanged;
    }
    // Once our share is out, the peer could have chosen his by it: a commitment can't be replaced any more, and a first
    // one proves nothing.
    if (!agreement->revealed || !peer_commitment) peer_commitment = {push.commitment, !agreement->revealed};
    co_return co_await progress();
}

PathFollower::State::Reaction PathFollower::State::on(KeyShare push) {
    if (sealer) co_return PathOutcome::unchanged;
    early_share = std::move(push);
    co_return co_await progress();
}

// Shows our share when it is time, finishes the agreement once both are out, then starts a search that waited for it.
PathFollower::State::Reaction PathFollower::State::progress() {
    const bool peer_shared = early_share && early_share->session_id == session_id;
    if (agreement && !agreement->accepted && (!agreement->waits_for_peer || peer_shared || peer_commitment)) {
        agreement->revealed = true;
        const auto told = co_await tell(KeyShare{session_id, agreement->key.share, agreement->signature});
        if (!told) co_return fail(told.error());
        agreement->accepted = true;
    }
    if (agreement && agreement->accepted && early_share && early_share->session_id == session_id) {
        const auto share = *std::exchange(early_share, {});
        if (const auto finished = finish_key(share); !finished) co_return fail(finished.error());
    }
    if (sealer && seek_pending)
        if (const auto begun = co_await begin_seek(); !begun) co_return fail(begun.error());
    co_return PathOutcome::unchanged;
}

Result<> PathFollower::State::finish_key(const KeyShare& peer) {
    const auto own = *std::exchange(agreement, {});
    const auto context = as_bytes(session_id);
    if (!proto::verify_key_share(own.peer, context, peer.ephemeral, peer.signature))
        return proto::fail(proto::crypto_mismatch);
    if (peer_commitment && peer_commitment->value != proto::share_commitment(context, peer.ephemeral))
        return proto::fail(proto::forged_key);

    const proto::EndKeys ours{setup.device.public_key, own.key.share}, theirs{own.peer, peer.ephemeral};
    Key32 shared;
    if (!proto::shared_secret(own.key.secret, peer.ephemeral, shared)) return proto::fail(proto::crypto_mismatch);
    const bool bound = peer_commitment && peer_commitment->in_time;
    proof = {own.peer, bound ? proto::derive_check_code(context, ours, theirs) : ""};
    set_key(setup.is_initiator ? proto::session_key(shared, context, ours, theirs)
                               : proto::session_key(shared, context, theirs, ours));
    return {};
}

}  // namespace qz::link
