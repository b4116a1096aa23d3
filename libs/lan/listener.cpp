#include "lan/listener.h"

#include <algorithm>

#include "base/text.h"
#include "diag/tasks.h"
#include "lan/wake.h"
#include "platform/firewall.h"
#include "proto/pc_number.h"

namespace qz::lan {
namespace {

constexpr std::size_t max_datagram = 1500;
constexpr std::size_t questions_a_second = 4, requests_a_second = 8;  // of one address
constexpr std::size_t max_handled = 512;                              // of all addresses within a second
constexpr auto collect_limit = 5s;

}  // namespace

std::string discovery_name(std::string_view text) { return std::string(first_chars(without_controls(text), 40)); }

std::optional<std::string> discovery_id(std::string_view text) {
    if (text.size() > 64) return std::nullopt;
    const auto number = trim(text);
    return proto::digits9(number) == number ? std::optional<std::string>(number) : std::nullopt;
}

bool LanRateBook::rate_ok(const Address& source, std::size_t limit, Instant now) {
    while (!handled_.empty() && now - handled_.front().time >= 1s) handled_.pop_front();
    if (handled_.size() >= max_handled || std::size_t(std::ranges::count(handled_, source, &Handled::source)) >= limit)
        return false;
    handled_.push_back({source, now});
    return true;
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
        Endpoint from;
        while (socket.is_open()) {
            const auto [error, size] = co_await socket.async_receive_from(asio::buffer(buffer), from, as_value);
            if (!socket.is_open()) co_return;
            if (error)
                co_await pause_for(50ms);
            else if (private_ip(from.address()) && lan_allow::allows(rules.allowed, from.address()))
                if (auto message = decode(ByteView(buffer).first(size)))
                    std::visit([&](auto& received) { handle(from, received); }, *message);
        }
    }

    void send(const Endpoint& to, ByteView datagram) {
        boost::system::error_code ignored;
        socket.send_to(asio::buffer(datagram.data(), datagram.size()), to, 0, ignored);
    }

    void handle(const Endpoint& from, const Discover&) {
        if (rules.visible && may_ask(from)) send(from, encode(DiscoverReply{name, mac()}));
    }
    void handle(const Endpoint& from, const DiscoverV2&) {
        if (rules.visible && may_ask(from))
            send(from, encode(DiscoverReplyV2{name, mac(), rules.number ? discovery_id(*rules.number) : std::nullopt}));
    }
    void handle(const Endpoint& from, const DiagnosticsRequest&) {
        if (!rules.visible || !may_ask(from) || std::exchange(collecting, true)) return;
        spawn(loop, "LAN diagnostics", answer(from));
    }
    void handle(const Endpoint& from, OneStepRequest& request) { take_request(from, request); }
    void handle(const Endpoint& from, CommitRequest& request) { take_request(from, request); }
    void handle(const Endpoint& from, Reveal& reveal) {
        if (may_request(from)) events.post(From<Reveal>{from, std::move(reveal)});
    }
    void handle(const Endpoint& from, CheckCode& code) {
        if (may_request(from)) events.post(From<CheckCode>{from, std::move(code)});
    }
    void handle(const Endpoint&, const auto&) {}  // answers to a dial or a search, which have sockets of their own

    template <class Request>
    void take_request(const Endpoint& from, Request& request) {
        if (!rules.direct || !valid_session_id(request.session_id) || !may_request(from)) return;
        request.name = discovery_name(request.name);
        events.post(From<Request>{from, std::move(request)});
    }
    // The service starts with the PC, often before there is a network.
    static wake::Mac mac() { return wake::local_mac().value_or(wake::Mac{}); }
    bool may_ask(const Endpoint& from) { return rates.rate_ok(from.address(), questions_a_second); }
    bool may_request(const Endpoint& from) { return rates.rate_ok(from.address(), requests_a_second); }

    Task<> answer(Endpoint to) {
        const auto self = shared_from_this();
        if (auto card = co_await within(collect_limit, pool.run(collect))) {
            card->processes.clear();  // nobody has proved anything yet
            send(to, encode(Diagnostics{std::move(*card)}));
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
    LanRateBook rates;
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
void LanListener::send(const Endpoint& to, ByteView datagram) const { state_->send(to, datagram); }

}  // namespace qz::lan
