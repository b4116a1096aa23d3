#include "lan/discovery.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/text.h"
#include "lan/exchange.h"
#include "lan/listener.h"
#include "lan/messages.h"
#include "lan/settings.h"
#include "lan/sockets.h"
#include "lan/target.h"
#include "lan/wake.h"

namespace qz::lan {
namespace {

constexpr int passes = 3;
constexpr auto pass_time = 500ms;
constexpr std::size_t max_reply = 256, max_name = 160;
constexpr std::size_t most_found = 500;  // anybody can invent PCs

constexpr auto answer_time = 2s;
constexpr auto question_time = 600ms;
constexpr std::size_t max_card = 65536;

struct Host {
    Endpoint from;
    std::string name;
    std::optional<wake::Mac> mac;
    std::optional<std::string> number;

    // Of two replies from one address the one that tells more is kept. Those from several are never taken for one PC's,
    // also where they agree in everything: anybody could take the place of another PC.
    bool better_than(const Host& other) const {
        if (number.has_value() != other.number.has_value()) return number.has_value();
        return mac && !other.mac;
    }
};

std::optional<Host> read_reply(const Datagram& reply) {
    if (!private_ip(reply.from.address()) || reply.data.size() > max_reply) return std::nullopt;
    const auto message = decode(reply.data);
    Host host{.from = reply.from};
    if (!message)
        return std::nullopt;
    else if (const auto* full = std::get_if<DiscoverReplyV2>(&*message))
        host.name = full->name, host.mac = full->mac, host.number = full->number.and_then(discovery_id);
    else if (const auto* plain = std::get_if<DiscoverReply>(&*message))
        host.name = plain->name, host.mac = plain->mac;
    else if (const auto* bare = std::get_if<NameReply>(&*message))
        host.name = bare->name;
    else
        return std::nullopt;
    if (host.name.size() > max_name) return std::nullopt;
    host.name = discovery_name(host.name);
    return host;
}

}  // namespace

Task<std::vector<event::LanHostInfo>> discover(std::optional<Endpoint> own) {
    auto socket = any_port(co_await asio::this_coro::executor);
    if (!socket) co_return std::vector<event::LanHostInfo>();
    boost::system::error_code ignored;
    socket->set_option(UdpSocket::broadcast(true), ignored);
    const auto own_mac = wake::local_mac();
    const auto questions = {encode(DiscoverV2{}), encode(Discover{})};
    std::vector<Endpoint> asked;
    for (const auto& address : broadcast_addresses()) asked.emplace_back(address, lan_port());
    if (own) asked.push_back(*own);

    std::vector<Host> hosts;
    for (int pass = 0; pass < passes; ++pass) {
        const auto next_pass = Clock::now() + pass_time;
        for (const auto& target : asked)
            for (const auto& question : questions) socket->send_to(asio::buffer(question), target, 0, ignored);
        while (const auto reply = co_await receive_until(*socket, next_pass)) {
            const auto host = read_reply(*reply);
            if (!host) continue;
            const bool same_pc = host->from.address().is_loopback() || (own_mac && host->mac == own_mac);
            if (own && same_pc && host->from.port() == own->port()) continue;
            const auto known = std::ranges::find(hosts, host->from, &Host::from);
            if (known == hosts.end()) {
                if (hosts.size() < most_found) hosts.push_back(*host);
            } else if (host->better_than(*known))
                *known = *host;
        }
    }

    std::vector<event::LanHostInfo> found;
    for (const auto& host : hosts) {
        const auto mac = host.mac ? fmt::format("{:02X}", fmt::join(*host.mac, ":")) : "";
        found.push_back({std::string(trim(host.name)), link::to_text(host.from), mac, host.number});
    }
    std::ranges::sort(found, {}, &event::LanHostInfo::address);
    co_return found;
}

Task<Result<proto::DiagnosticsCard>> info(std::string target) {
    const auto address = co_await resolve_target(target);
    if (!address) co_return fail(address.error());
    auto socket = any_port(co_await asio::this_coro::executor);
    const auto question = encode(DiagnosticsRequest{});
    for (const auto end = Clock::now() + answer_time; socket && Clock::now() < end;) {
        boost::system::error_code ignored;
        socket->send_to(asio::buffer(question), *address, 0, ignored);
        const auto ask_again = std::min(end, Clock::now() + question_time);
        while (const auto reply = co_await receive_until(*socket, ask_again, max_card)) {
            auto message = reply->from == *address ? decode(reply->data) : std::nullopt;
            if (!message) continue;
            if (auto* answer = std::get_if<Diagnostics>(&*message)) co_return std::move(answer->card);
        }
    }
    co_return fail(fmt::format("{} не ответил", target));
}

}  // namespace qz::lan
