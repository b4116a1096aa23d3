// The road through the control server: its pushes lead the key agreement and the search.
#include <algorithm>

#include "diag/tasks.h"
#include "link/frames.h"
#include "link/path_state.h"
#include "platform/machine.h"

namespace qz::link {
namespace {

using namespace proto::wire;

// The unspecified address that begin_seek adds comes on top of these, so a Punch offers at most
// eight.
constexpr std::size_t max_own_addresses = 7;
constexpr auto without_relay = 5s;
constexpr auto no_address = "192.0.2.1:9";  // tells the server that there is no direct road

// Each range is tested by its leading bits. 0xAC1 is twelve bits, so after 172 it takes the second
// bytes 16 to 31: 17 is 0x11 and leaves 0xAC1, while 32 is 0x20 and leaves 0xAC2.
bool is_private(const asio::ip::address_v4& address) {
    const auto ip = address.to_uint();
    return ip >> 24 == 10 || ip >> 20 == 0xAC1 || ip >> 16 == 0xC0A8;
}

// From which this PC goes into the internet.
asio::ip::address_v4 main_address(Loop& loop) {
    boost::system::error_code error;
    UdpSocket socket(loop);
    socket.connect({asio::ip::make_address_v4("192.0.2.1"), 9}, error);  // sends nothing
    // Connecting a UDP socket only picks a route, and with it the local address read here. After a
    // failure the address is unspecified, which own_addresses can't find among private ones.
    const auto here = socket.local_endpoint(error);
    return error ? asio::ip::address_v4() : here.address().to_v4();
}

// This PC's addresses in private networks: that of its home, then the lowest first.
std::vector<asio::ip::address_v4> own_addresses(Loop& loop) {
    std::vector<asio::ip::address_v4> found;
    for (const auto& adapter : platform::adapters().value_or(std::vector<platform::Adapter>()))
        for (const auto& text : adapter.addresses) {
            boost::system::error_code error;
            const auto address = asio::ip::make_address_v4(text, error);
            if (!error && is_private(address)) found.push_back(address);
        }
    // unique drops only equal neighbours, so sorting comes first. The rotation brings home to the
    // front and keeps the others in order; the cut comes last so that home survives it. With home
    // ninth after eight lower ones, home and the lowest six remain.
    std::ranges::sort(found);
    found.erase(std::unique(found.begin(), found.end()), found.end());
    if (const auto home = std::ranges::find(found, main_address(loop)); home != found.end())
        std::rotate(found.begin(), home, home + 1);
    if (found.size() > max_own_addresses) found.resize(max_own_addresses);
    return found;
}

}  // namespace

Task<Result<PathOutcome>> PathFollower::on_wire(Wire push) {
    // This copy keeps the state alive while a handler waits, even if the PathFollower is destroyed
    // meanwhile.
    const auto state = state_;
    co_return co_await std::visit(
        [&](auto& message) -> State::Reaction {
            if constexpr (requires { state->on(std::move(message)); })
                return state->on(std::move(message));
            else
                return state->nothing();
        },
        push);
}

PathFollower::State::Reaction PathFollower::State::nothing() { co_return PathOutcome::unchanged; }

Task<Result<Wire>> PathFollower::State::ask(Wire request) {
    const auto self = shared_from_this();
    auto reply = co_await setup.ask(std::move(request));
    // The path may close during the wait. Its reply then becomes an error, so no caller goes on
    // with it as if the session still ran.
    if (closed) co_return fail("сеанс закрыт");
    co_return reply;
}

Task<Result<>> PathFollower::State::tell(Wire request) { co_return acknowledged(co_await ask(std::move(request))); }

// --- The search ---

PathFollower::State::Reaction PathFollower::State::on(SeekPath push) {
    session_id = std::move(push.session_id);
    seek_pending = true;
    // Without a key the search stays pending, and progress() begins it once finish_key has set
    // one.
    if (sealer)
        if (const auto begun = co_await begin_seek(); !begun) co_return fail(begun.error());
    co_return PathOutcome::unchanged;
}

Task<Result<>> PathFollower::State::begin_seek() {
    // confirm_live, lose_soon and join_relay note this count before they wait and give up if it
    // has changed, so a leftover of an older search can't touch the new one.
    ++searches;
    seek_pending = opened = false;
    road = Road::searched;
    wake();
    peer = PeerAddress();
    relay.reset();
    ticket.reset();
    socket.reset();
    if (!setup.direct_allowed) {
        // The ticket is only stored here; joining waits for UseRelay. On failure the road stays
        // searched, which lose_soon needs to declare it lost.
        if (auto got = co_await request_relay(); !got) {
            if (!closed) spawn(loop, "relay", lose_soon());
            co_return got;
        }
        co_return co_await tell(Punch{session_id, {no_address}});
    }
    boost::system::error_code error;
    UdpSocket bound(loop);
    bound.open(asio::ip::udp::v4(), error);
    if (!error) bound.bind({asio::ip::udp::v4(), 0}, error);
    const std::uint16_t port = error ? 0 : bound.local_endpoint(error).port();
    if (error) co_return fail(error.message());
    std::vector<std::string> addresses;
    for (const auto& address : own_addresses(loop)) addresses.push_back(to_text({address, port}));
    addresses.push_back(to_text({asio::ip::address_v4(), port}));  // the server puts in the address that it sees
    // The socket is in place before the server hears of its addresses, because a Peer push may
    // follow at once and probe_all does nothing without a socket.
    open_socket(std::move(bound));
    co_return co_await tell(Punch{session_id, std::move(addresses)});
}

PathFollower::State::Reaction PathFollower::State::on(Peer push) {
    if (push.session_id == session_id) {
        std::vector<Endpoint> candidates;
        for (const auto& text : push.addrs)
            if (const auto address = parse_endpoint(text)) candidates.push_back(*address);
        peer.set_candidates(std::move(candidates));
        probe_all();
    }
    co_return PathOutcome::unchanged;
}

void PathFollower::State::probe_all() {
    if (!socket || session_id.empty()) return;
    const Bytes probe = encode_probe({Probe::probe, 0, session_id});
    for (const auto& address : peer.candidates()) socket->send(address, probe);
}

void PathFollower::send_probes() { live() ? state_->watch_road() : state_->probe_all(); }

// A probe was answered: the server tells the peer that the direct road works.
Task<> PathFollower::State::confirm_live() {
    const auto self = shared_from_this();
    const auto search = searches;
    const auto told = co_await tell(PathLive{session_id});
    if (closed || search != searches || !socket) co_return;  // without the socket, the relay was ordered meanwhile
    setup.report(told ? Result<PathOutcome>(PathOutcome::live) : fail(told.error()));
}

PathFollower::State::Reaction PathFollower::State::on(PathLive push) {
    // note_heard may have taken the road already and left the report to confirm_live. Then this
    // push must not bring the path up a second time.
    if (push.session_id != session_id || road != Road::searched) co_return PathOutcome::unchanged;
    take_road();
    co_return PathOutcome::live;
}

// --- The relay ---

Task<Result<>> PathFollower::State::request_relay() {
    auto reply = co_await ask(WantRelay{session_id});
    if (!reply) co_return fail(reply.error());
    if (const auto failure = std::get_if<Failure>(&*reply)) co_return fail(failure->reason);
    const auto got = std::get_if<proto::wire::RelayTicket>(&*reply);
    if (!got || got->session_id != session_id) co_return unexpected(*reply);
    ticket = std::move(*got);
    co_return Result<>();
}

PathFollower::State::Reaction PathFollower::State::on(UseRelay push) {
    // join_relay moves the contents out of the ticket but leaves it set, so a ticket without a
    // socket, on a road no longer searched, means that the relay is joined or being joined. A
    // repeated order ends here.
    if (push.session_id != session_id || (road != Road::searched && !socket && ticket))
        co_return PathOutcome::unchanged;
    // This comes before the wait for a ticket: on(PathLive) and a lose_soon that still counts act
    // only on a searched road, so neither interferes.
    road = Road::works;
    socket.reset();
    if (!ticket)
        if (const auto got = co_await request_relay(); !got) {
            road = Road::searched;
            if (!closed) spawn(loop, "relay", lose_soon());
            co_return fail(got.error());
        }
    spawn(loop, "relay", join_relay());
    co_return PathOutcome::unchanged;
}

// The server believes that all is well. Once it hears of the loss it looks for another road.
Task<> PathFollower::State::lose_soon() {
    const auto self = shared_from_this();
    const auto search = searches;
    co_await pause_for(without_relay);
    if (closed || search != searches || road != Road::searched) co_return;
    road = Road::lost;
    wake();
}

Task<> PathFollower::State::join_relay() {
    const auto self = shared_from_this();
    const auto search = searches;
    // The state owns the relay, and the relay may hold this callback, so a shared pointer here
    // could keep both alive for ever.
    auto joined = co_await setup.join(std::move(*ticket), setup.relay_certificate, [weak = weak_from_this()] {
        if (const auto state = weak.lock()) state->wake();
    });
    if (closed || search != searches) co_return;
    if (!joined) {
        // The ticket is used up and the road is searched again, so the next UseRelay gets past its
        // check and asks for a new ticket.
        road = Road::searched;
        ticket.reset();
        setup.report(fail(joined.error()));
        co_return co_await lose_soon();
    }
    // The relay has to be in place before take_road, which sends the kept messages at once.
    relay = std::move(*joined);
    take_road();
    wake();
    setup.report(PathOutcome::relayed);
}

}  // namespace qz::link
