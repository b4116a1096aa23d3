#include "lan/listener.h"

#include <algorithm>

#include "base/text.h"
#include "diag/tasks.h"
#include "lan/sockets.h"
#include "lan/trust.h"
#include "lan/wake.h"
#include "platform/firewall.h"
#include "proto/pc_number.h"

namespace qz::lan {
namespace {

constexpr std::size_t max_datagram = 1500;
// Within a second. Whoever forges addresses can send thousands; a request costs a third of a millisecond.
constexpr std::size_t questions_of_one = 4, questions_of_all = 500;
constexpr std::size_t requests_of_one = 200, requests_of_all = 1000, requests_of_devices = 500;
constexpr std::size_t steps_of_one = 8;  // session
constexpr auto collect_limit = 5s;

}  // namespace

std::string discovery_name(std::string_view text) { return std::string(first_chars(without_controls(text), 40)); }

std::optional<std::string> discovery_id(std::string_view text) {
    if (text.size() > 64) return std::nullopt;
    const auto number = trim(text);
    return proto::digits9(number) == number ? std::optional<std::string>(number) : std::nullopt;
}

struct LanListener::State : std::enable_shared_from_this<State> {
    State(Loop& loop, UdpSocket socket, std::string_view pc_name, const ListenerRules& rules, LanEvents events,
          Pool& pool, Collect collect)
        : loop(loop),
          socket(std::move(socket)),
          rules(rules),
          events(std::move(events)),
          pool(pool),
          collect(std::move(collect)),
          name(discovery_name(pc_name)) {}

    Task<> listen() {
        const auto self = shared_from_this();
        Bytes buffer(max_datagram);
        while (socket.is_open()) {
            const auto [error] = co_await socket.async_wait(UdpSocket::wait_read, as_value);
            if (!socket.is_open()) co_return;
            const auto arrival = error ? std::nullopt : receive_at(socket, buffer);
            if (!arrival)
                co_await pause_for(50ms);
            else if (private_ip(arrival->from.address()) && lan_allow::allows(rules.allowed, arrival->from.address()))
                contain("LAN listener", [&] {
                    if (auto message = decode(ByteView(buffer).first(arrival->size)))
                        std::visit([&](auto& received) { handle(*arrival, received); }, *message);
                });
        }
    }

    void answer(const Arrival& question, const LanMsg& message) {
        send_from(socket, question.own, question.from, encode(message));
    }

    void handle(const Arrival& from, const Discover&) {
        if (rules.visible && may_ask(from)) answer(from, DiscoverReply{name, mac()});
    }
    void handle(const Arrival& from, const DiscoverV2&) {
        if (rules.visible && may_ask(from))
            answer(from, DiscoverReplyV2{name, mac(), rules.number ? discovery_id(*rules.number) : std::nullopt});
    }
    void handle(const Arrival& from, const DiagnosticsRequest&) {
        if (!rules.visible || !may_ask(from) || std::exchange(collecting, true)) return;
        spawn(loop, "LAN diagnostics", diagnose(from));
    }
    void handle(const Arrival& from, OneStepRequest& request) { take_request(from, request); }
    void handle(const Arrival& from, CommitRequest& request) { take_request(from, request); }
    void handle(const Arrival& from, Reveal& reveal) { take_step(from, reveal); }
    void handle(const Arrival& from, CheckCode& code) { take_step(from, code); }
    void handle(const Arrival&, const auto&) {}  // answers to a dial or a search, which have sockets of their own

    template <class Request>
    void take_request(const Arrival& from, Request& request) {
        if (!rules.direct || !valid_session_id(request.session_id)) return;
        const auto& address = from.from.address();
        // Others can forge the address of a device and name its key: so it has its part in each share.
        const bool is_let_through =
            (rules.devices.contains(device_fingerprint(request.device_key)) && of_known_devices.rate_ok(address)) ||
            (rules.known.contains(address) && of_known_addresses.rate_ok(address)) || requests.rate_ok(address);
        if (!is_let_through) return;
        request.name = discovery_name(request.name);
        events.post(From<Request>{from.from, std::move(request), from.own});
    }
    // Costs nothing unless its request was let through. Whoever forges an address can name only sessions of his own.
    template <class Step>
    void take_step(const Arrival& from, Step& step) {
        if (rules.expects && !rules.expects(step.session_id)) return;
        if (steps.rate_ok(step.session_id)) events.post(From<Step>{from.from, std::move(step), from.own});
    }
    // The service starts with the PC, often before there is a network.
    static wake::Mac mac() { return wake::local_mac().value_or(wake::Mac{}); }
    bool may_ask(const Arrival& from) {
        const auto& address = from.from.address();
        return (rules.known.contains(address) && questions_of_known.rate_ok(address)) || questions.rate_ok(address);
    }

    Task<> diagnose(Arrival from) {
        const auto self = shared_from_this();
        if (auto card = co_await within(collect_limit, pool.run(collect))) {
            card->processes.clear();  // nobody has proved anything yet
            answer(from, Diagnostics{std::move(*card)});
        }
        collecting = false;
    }

    Loop& loop;
    UdpSocket socket;
    const ListenerRules& rules;
    LanEvents events;
    Pool& pool;
    Collect collect;
    const std::string name;
    LanRateBook<Address> questions{questions_of_one, questions_of_all}, questions_of_known = questions;
    LanRateBook<Address> requests{requests_of_one, requests_of_all}, of_known_addresses = requests;
    LanRateBook<Address> of_known_devices{requests_of_one, requests_of_devices};
    LanRateBook<std::string> steps{steps_of_one};
    bool collecting = false;  // one answer at a time
};

Result<LanListener> LanListener::start(Loop& loop, std::uint16_t port, std::string_view pc_name,
                                       const ListenerRules& rules, LanEvents events, Pool& pool, Collect collect) {
    boost::system::error_code error;
    UdpSocket socket(loop);
    socket.open(asio::ip::udp::v4(), error);
    if (!error) socket.bind({asio::ip::udp::v4(), port}, error);
    if (!error) socket.non_blocking(true, error);
    if (error) return fail(error.message());
    tell_own_address(socket);
    leave_room_for_answers(socket);
    pool.post([] { (void)platform::allow_incoming("Q-Zandrel LAN", platform::own_image()); });
    const auto state =
        std::make_shared<State>(loop, std::move(socket), pc_name, rules, std::move(events), pool, std::move(collect));
    spawn(loop, "LAN listener", state->listen());
    return LanListener(state);
}

LanListener::~LanListener() {
    boost::system::error_code ignored;
    if (state_) state_->socket.close(ignored);
}

Endpoint LanListener::address() const { return state_->socket.local_endpoint(); }
void LanListener::send(const Endpoint& to, ByteView datagram, const Address& own) const {
    send_from(state_->socket, own, to, datagram);
}

}  // namespace qz::lan
