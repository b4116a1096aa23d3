/*
 * Runs the traffic of one control connection as coroutines over a State that each of them holds by
 * shared pointer, so work may outlive the ControlLink that began it. A request opens its own
 * stream, writes one frame, ends its side and reads one reply, which judged or an inline coroutine
 * turns into the public result. Pushes go another way: one reader, spawned by open, queues them
 * for next_push, and both sides wake each other through news. The supports_ flags remember that a
 * node kept silent on a newer request, so later calls skip it.
 */
#include "link/control_link.h"

#include <openssl/bn.h>

#include <deque>

#include "base/text.h"
#include "diag/tasks.h"
#include "link/endpoint.h"
#include "link/frames.h"

namespace qz::link {

namespace wire = proto::wire;

namespace {

constexpr auto request_limit = 15s;
constexpr auto newer_request_limit = 2s;  // older nodes don't answer what they don't know
constexpr auto ping_limit = 1200ms;
constexpr int ping_attempts = 2;
constexpr std::size_t pushes_kept = 16;  // what the host has not taken; more stays with the node
// Counted in characters, not bytes: 40 Cyrillic letters are 80 bytes on the wire.
constexpr std::size_t name_characters = 40;
// An address book of exactly this many rows still passes; one more fails the whole reply.
constexpr std::size_t book_rows = 4096;
constexpr std::uint16_t control_port = 47220;

constexpr char no_connection[] = "нет связи с сервером";

// Whether the bytes are a point of the curve: x² = (y² - 1) / (d·y² + 1) must have a root.
bool is_ed25519_key(const proto::PublicKey& key) {
    using Number = std::unique_ptr<BIGNUM, decltype([](BIGNUM* number) { BN_free(number); })>;
    using Work = std::unique_ptr<BN_CTX, decltype([](BN_CTX* work) { BN_CTX_free(work); })>;
    // BN_hex2bn allocates the number because it is handed a null pointer; Number then owns it.
    const auto hex = [](const char* digits) {
        BIGNUM* number = nullptr;
        BN_hex2bn(&number, digits);
        return Number(number);
    };
    // p is 2^255 - 19, the prime of the field, and d is the constant of the curve equation above.
    const Number p = hex("7fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffed");
    const Number d = hex("52036cee2b6ffe738cc740797779e89800700a4d4141d8ab75eb4dca135978a3");
    const Work work(BN_CTX_new());
    // The key holds y with its lowest byte first, hence the little-endian reader.
    const Number y(BN_lebin2bn(key.data(), int(key.size()), nullptr)), u(BN_new()), v(BN_new());
    // The top bit is the sign of x and no part of y, so it must go before y is squared.
    BN_clear_bit(y.get(), 255);
    BN_mod_sqr(u.get(), y.get(), p.get(), work.get());
    BN_mod_mul(v.get(), u.get(), d.get(), p.get(), work.get());
    // For y = 0 this leaves -1, which the next modular product brings back into the range 0 to p -
    // 1.
    BN_sub_word(u.get(), 1);
    BN_add_word(v.get(), 1);
    // u/v and u·v are squares together.
    BN_mod_mul(u.get(), u.get(), v.get(), p.get(), work.get());
    // The symbol is 1 for a square, 0 for zero, -1 for a non-square and -2 on an error. Zero must
    // pass: y = 1 gives u = 0, thus x = 0, which is a point. A failed calculation counts as no
    // key.
    return BN_kronecker(u.get(), p.get(), work.get()) >= 0;
}

// What `judge` makes of the reply.
template <class Judge>
auto judged(Task<Result<Wire>> reply, Judge judge) -> Task<std::invoke_result_t<Judge, Result<Wire>>> {
    // The reply and the judge both live in this coroutine's frame, so what a judge has captured
    // stays valid until the reply is in.
    co_return judge(co_await std::move(reply));
}

}  // namespace

// Splits off a port if there is one, then takes the first IPv4 address that the lookup gives; IPv6
// results are passed over. The error names the whole trimmed text, port included.
Task<Result<quic::Address>> resolve_control(std::string text) {
    const std::string name(trim(text));
    std::string host = name;
    std::uint16_t port = control_port;
    if (const auto colon = name.rfind(':'); colon != std::string::npos) {
        // The text is split only if what follows the last colon reads as a 16-bit number.
        // "localhost:65536" stays whole and is looked up as it stands, while "::1" becomes host
        // ":" with port 1; neither is found.
        if (const auto given = to_number<std::uint16_t>(std::string_view(name).substr(colon + 1))) {
            host.resize(colon);
            port = *given;
        }
    }
    if (const auto found = co_await resolve(host, port))
        for (const auto& address : *found)
            if (address.address().is_v4()) co_return address;
    co_return fail("сервер " + name + " не найден");
}

// The name and certificate are copied into each attempt, since a second one may need them again.
Task<std::optional<std::uint32_t>> ping_node(quic::Address node, std::string server_name, Bytes certificate) {
    for (int attempt = 0; attempt < ping_attempts; ++attempt) {
        // Taken anew for each attempt, so a first try that failed does not add its time to the
        // result.
        const auto start = Clock::now();
        // The outer optional is empty when time ran out, the inner result fails when connecting
        // did. Both lead to the next attempt.
        const auto connection = co_await within(ping_limit, quic::connect(node, server_name, certificate));
        if (connection && *connection)
            co_return std::uint32_t(std::chrono::duration_cast<std::chrono::milliseconds>(elapsed(start)).count());
    }
    co_return std::nullopt;
}

// What a link and its running coroutines share. The last of them to finish frees it.
struct ControlLink::State {
    DeviceSigner device;
    quic::Connection connection;
    proto::PublicKey server_key{};
    // Set once by open and never cleared, so it does not tell that a connection has failed;
    // end_reason of the connection does.
    bool connected = false;
    // What this node knows; a new link tries again.
    bool supports_notes = true, supports_groups = true;

    // A read that failed is queued too, as the last entry, so the holder gets the pushes before it
    // first.
    std::deque<Result<Wire>> pushes;
    // True from open until read_pushes is done. While it is true, an empty queue means wait;
    // afterwards it means the end.
    bool reading = false;
    // Empty until open fills it, since it needs the loop. Check connected before touching it, as
    // the destructor and next_push do.
    std::optional<Signal> news;  // a push came or was taken, or the reading ended

    using Shared = std::shared_ptr<State>;
    // These are static and take the state by value, so that the coroutine frame holds a share. A
    // plain member coroutine would keep only a pointer, which dangles once the link is gone.
    static Task<> read_pushes(Shared state);
    static Task<Result<Wire>> exchange(Shared state, Bytes request);
    static Task<Result<Wire>> request(Shared state, Bytes packed);  // an exchange with its time limit
    // Not a coroutine itself: the message is packed before the task is returned, so the reference
    // need not live any longer.
    static Task<Result<Wire>> call(Shared state, const Wire& message) { return request(state, proto::pack(message)); }
    // Nothing when the node does not answer the newer request in time: it is then never asked again.
    static Task<std::optional<Result<Wire>>> call_newer(Shared state, bool State::* supported, Wire request);
    static Task<Result<Wire>> call_newer_or(Shared state, bool State::* supported, Wire request,
                                            Task<Result<Wire>> older);
    static Task<Result<std::optional<Wire>>> change_group(Shared state, Wire request);
};

// Accepts one-way streams one after another, which keeps the pushes in order. It ends when the
// connection does or when a push can't be read.
Task<> ControlLink::State::read_pushes(Shared state) {
    Bytes body;
    while (!state->connection.end_reason()) {
        // With 16 pushes waiting it accepts no more streams until next_push takes one. The signal
        // is also raised for other reasons, hence the new check of both conditions after each
        // wake.
        if (state->pushes.size() >= pushes_kept) {
            co_await state->news->wait();
            continue;
        }
        auto stream = co_await state->connection.accept(quic::Kind::one_way);
        if (!stream) break;
        state->pushes.push_back(co_await read_msg_into(*stream, body));
        state->news->raise();
        if (!state->pushes.back()) break;
    }
    // Cleared before the signal is raised, or a waiting next_push would wake, see reading still
    // true and sleep on.
    state->reading = false;
    state->news->raise();
}

// One request takes one stream, so replies can't be mixed up and requests may run side by side.
Task<Result<Wire>> ControlLink::State::exchange(Shared state, Bytes request) {
    if (!state->connected) co_return fail(no_connection);
    auto stream = co_await state->connection.open();
    if (!stream) co_return fail(stream.error());
    if (auto written = co_await write_frame(*stream, request); !written) co_return fail(written.error());
    // Ends the sending side only; the reply still comes in on the same stream.
    stream->finish();
    // The request is written by now, so its buffer serves for the reply.
    co_return co_await read_msg_into(*stream, request);
}

Task<Result<Wire>> ControlLink::State::request(Shared state, Bytes packed) {
    auto reply = co_await within(request_limit, exchange(state, std::move(packed)));
    if (!reply) co_return fail(no_answer);
    co_return std::move(*reply);
}

// Only silence clears the flag. A refusal or a failed exchange is a reply here and goes back to
// the caller, leaving the flag as it was.
Task<std::optional<Result<Wire>>> ControlLink::State::call_newer(Shared state, bool State::* supported, Wire request) {
    if (!(*state.*supported)) co_return std::nullopt;
    auto reply = co_await within(newer_request_limit, call(state, request));
    if (!reply) *state.*supported = false;
    co_return reply;
}

// `older` is awaited only when the newer form brought nothing. The first call to a silent node
// thus costs 2 s more, later ones nothing.
Task<Result<Wire>> ControlLink::State::call_newer_or(Shared state, bool State::* supported, Wire request,
                                                     Task<Result<Wire>> older) {
    if (auto reply = co_await call_newer(state, supported, std::move(request))) co_return std::move(*reply);
    co_return co_await std::move(older);
}

// Keeps three outcomes apart: no value for a node that stays silent, an error for an exchange that
// failed, and otherwise the reply, even if it is a refusal.
Task<Result<std::optional<Wire>>> ControlLink::State::change_group(Shared state, Wire request) {
    auto reply = co_await call_newer(state, &State::supports_groups, std::move(request));
    if (!reply) co_return std::nullopt;
    if (!*reply) co_return fail(reply->error());
    co_return std::move(**reply);
}

// Makes a state even without a connection, so the other methods may follow state_ unchecked. Only
// a link that was moved from has none.
ControlLink::ControlLink(DeviceSigner device) : state_(std::make_shared<State>()) {
    state_->device = std::move(device);
}
ControlLink::ControlLink(ControlLink&&) noexcept = default;
// The old state goes to `other` and is closed when that one dies, which for a temporary is at the
// end of the statement.
ControlLink& ControlLink::operator=(ControlLink&& other) noexcept {
    std::swap(state_, other.state_);
    return *this;
}
ControlLink::~ControlLink() {
    if (!state_ || !state_->connected) return;
    // Close first, then raise: a reader that waits on a full queue wakes, finds the end reason and
    // lets go of the state.
    state_->connection.close();
    state_->news->raise();
}

Task<Result<ControlLink>> ControlLink::open(DeviceSigner device, quic::Address node, std::string server_name,
                                            Bytes certificate, proto::PublicKey server_key) {
    auto connection = co_await quic::connect(node, std::move(server_name), std::move(certificate));
    if (!connection) co_return fail(connection.error());
    if (!is_ed25519_key(server_key)) co_return fail("ключ сервера");
    // The cast holds only if this coroutine runs on a Loop.
    auto& loop = static_cast<Loop&>((co_await asio::this_coro::executor).context());
    ControlLink link(std::move(device));
    auto& state = *link.state_;
    state.connection = std::move(*connection);
    state.server_key = server_key;
    // Both flags and the signal must be set before the reader is spawned. With reading still
    // false, an early next_push would report the end of the link.
    state.connected = state.reading = true;
    state.news.emplace(loop);
    spawn(loop, "события сервера", State::read_pushes(link.state_));
    co_return link;
}

bool ControlLink::connected() const { return state_->connected; }
quic::Address ControlLink::node() const { return state_->connection.peer(); }
const DeviceSigner& ControlLink::device() const { return state_->device; }
Task<Result<Wire>> ControlLink::call(Wire request) const { return State::call(state_, request); }

Task<Result<Wire>> ControlLink::next_push() const {
    // The state is passed as a parameter, not captured: the closure dies with this statement,
    // while parameters live in the coroutine frame. The same form is used further down.
    return [](State::Shared state) -> Task<Result<Wire>> {
        while (!state->connected) co_await pause_for(1h);
        while (state->pushes.empty() && state->reading) co_await state->news->wait();
        // Queued pushes go out before the end is told, even if the connection is already gone.
        if (!state->pushes.empty()) {
            auto push = std::move(state->pushes.front());
            state->pushes.pop_front();
            // Tells the reader that there is room again.
            state->news->raise();
            co_return push;
        }
        // The connection's own reason comes first; the text below is for a reader that stopped
        // while the connection still stands.
        if (auto reason = state->connection.end_reason()) co_return fail(*reason);
        co_return fail("чтение событий сервера завершено; требуется переподключение");
    }(state_);
}
// Stays true once the reading has ended, since next_push then returns at once with an error.
bool ControlLink::push_backlog() const { return state_->connected && (!state_->pushes.empty() || !state_->reading); }

Task<Result<>> ControlLink::hello(std::string public_id) const {
    return [](State::Shared state, std::string public_id) -> Task<Result<>> {
        // The prefix and the id are joined with nothing between them, and signed before the id is
        // moved into the message.
        auto signature = state->device.sign(as_bytes("qzandrel-hello-v1" + public_id));
        if (!signature) co_return fail(signature.error());
        const auto reply = co_await State::call(state, wire::Hello{std::move(public_id), std::move(*signature)});
        if (!reply) co_return fail(reply.error());
        if (std::holds_alternative<wire::HelloAccepted>(*reply)) co_return Result<>();
        // The code tells the node's refusal from a failed exchange, which has returned above.
        if (const auto* failure = std::get_if<wire::Failure>(&*reply)) co_return fail(failure->reason, refused);
        co_return unexpected(*reply);
    }(state_, std::move(public_id));
}
Task<Result<>> ControlLink::heartbeat(bool password_set, std::uint64_t password_epoch) const {
    return judged(call(wire::Heartbeat2{password_set, password_epoch}), acknowledged);
}
Task<Result<>> ControlLink::consent(std::string session_id, bool allow) const {
    return judged(call(wire::Consent{std::move(session_id), allow}), acknowledged);
}
Task<Result<>> ControlLink::hangup(std::string session_id) const {
    return judged(call(wire::Hangup{std::move(session_id)}), acknowledged);
}
Task<Result<>> ControlLink::relay_data(std::string session_id, Bytes body) const {
    // Packed directly into the request bytes, so it skips call and goes to State::request.
    Bytes request;
    proto::pack_relay_data(request, {session_id, body});
    return judged(State::request(state_, std::move(request)), acknowledged);
}

Task<Result<std::optional<wire::ConnectElsewhere>>> ControlLink::path_down(std::string session_id) const {
    using Redirect = std::optional<wire::ConnectElsewhere>;
    return judged(call(wire::PathDown{std::move(session_id)}), [](const Result<Wire>& reply) -> Result<Redirect> {
        // Another node is looked for first; acknowledged then judges the remaining replies, and a
        // plain acceptance gives an empty value.
        if (reply)
            if (const auto* elsewhere = std::get_if<wire::ConnectElsewhere>(&*reply)) return *elsewhere;
        if (auto accepted = acknowledged(reply); !accepted) return fail(accepted.error());
        return std::nullopt;
    });
}

// The name is trimmed before it is cut, so one made of spaces ends up empty and no claim is sent.
Task<Result<Wire>> ControlLink::connect_named(std::string public_id, std::string name) const {
    return [](State::Shared state, std::string public_id, std::string name) -> Task<Result<Wire>> {
        // Awaited so that the name goes ahead of the session request. Its outcome is dropped: a
        // node that ignores it delays the session by 2 s at most.
        if (!name.empty()) co_await within(newer_request_limit, State::call(state, wire::NameClaim{std::move(name)}));
        co_return co_await State::call(state, wire::Connect{std::move(public_id)});
    }(state_, std::move(public_id), std::string(first_chars(trim(name), name_characters)));
}

Task<Result<Wire>> ControlLink::address_put(std::string public_id, std::string label) const {
    return call(wire::AddressPut{std::move(public_id), std::move(label)});
}
Task<Result<Wire>> ControlLink::address_save(std::string public_id, std::string label, std::string note) const {
    // Both forms need public_id and label, and the order in which arguments are evaluated is not
    // fixed, so moving them here could empty the other form.
    return State::call_newer_or(state_, &State::supports_notes, wire::AddressPut2{public_id, label, std::move(note)},
                                address_put(public_id, label));
}
Task<Result<Wire>> ControlLink::address_save_grouped(std::string public_id, std::string label, std::string note,
                                                     std::string group_id) const {
    // The older form is itself a pair, so the forms tried are AddressPut3, AddressPut2,
    // AddressPut. The group is left out first, then the note.
    return State::call_newer_or(state_, &State::supports_groups,
                                wire::AddressPut3{public_id, label, note, std::move(group_id)},
                                address_save(public_id, label, note));
}
Task<Result<Wire>> ControlLink::address_remove(std::string public_id) const {
    return call(wire::AddressRemove{std::move(public_id)});
}
Task<Result<Wire>> ControlLink::address_book() const {
    // The reply may be of either form; the caller has to look which one came.
    return State::call_newer_or(state_, &State::supports_notes, wire::AddressList2{}, call(wire::AddressList{}));
}

Task<Result<std::optional<Wire>>> ControlLink::group_put(std::string group_id, std::string name) const {
    return State::change_group(state_, wire::GroupPut{std::move(group_id), std::move(name)});
}
Task<Result<std::optional<Wire>>> ControlLink::group_remove(std::string group_id) const {
    return State::change_group(state_, wire::GroupRemove{std::move(group_id)});
}

Task<Result<std::optional<wire::AddressBook4>>> ControlLink::address_book4() const {
    return [](State::Shared state) -> Task<Result<std::optional<wire::AddressBook4>>> {
        auto reply = co_await State::call_newer(state, &State::supports_groups, wire::AddressList4{});
        // Unlike change_group, this treats a failed exchange like silence: no value, and no group
        // requests on this link from then on.
        if (!reply || !*reply) {
            state->supports_groups = false;
            co_return std::nullopt;
        }
        if (const auto* failure = std::get_if<wire::Failure>(&**reply)) co_return fail(failure->reason);
        auto* book = std::get_if<wire::AddressBook4>(&**reply);
        if (!book || book->rows.size() > book_rows) co_return fail("не тот ответ книги групп");
        co_return std::move(*book);
    }(state_);
}

Task<Result<ControlLink::Directory>> ControlLink::directory() const {
    // Holds its own copy of the key, since the reply may come after the link is gone.
    const auto open = [key = state_->server_key](Result<Wire> reply) -> Result<Directory> {
        if (!reply) return fail(reply.error());
        if (const auto* failure = std::get_if<wire::Failure>(&*reply)) return fail(failure->reason);
        auto* list = std::get_if<wire::NodeList>(&*reply);
        if (!list) return fail("не тот ответ каталога");
        const auto now = unix_seconds();
        // A clock before 1970 must stop here: cast to unsigned, -1 would become
        // 18446744073709551615, a time in the far future.
        if (now < 0) return fail("second time provided was later than self");
        auto body = proto::open_directory(key, list->packed, std::uint64_t(now));
        if (!body) return fail(body.error());
        return Directory{std::move(*body), std::move(list->packed)};
    };
    return judged(call(wire::Directory{}), open);
}

Task<Result<Bytes>> ControlLink::update_directory(CheckDirectory check) const {
    // `check` is kept until the reply comes and must hold a function, since calling an empty one
    // throws. The bytes are handed out only after it accepts them.
    const auto open = [key = state_->server_key, check = std::move(check)](Result<Wire> reply) -> Result<Bytes> {
        if (!reply) return fail(reply.error());
        if (const auto* failure = std::get_if<wire::Failure>(&*reply)) return fail(failure->reason);
        auto* offer = std::get_if<wire::UpdateDirectoryOffer>(&*reply);
        if (!offer) return unexpected(*reply);
        if (auto checked = check(key, offer->packed); !checked) return fail(checked.error());
        return std::move(offer->packed);
    };
    return judged(call(wire::UpdateDirectory{}), open);
}

}  // namespace qz::link
