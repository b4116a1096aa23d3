#include "host/seats/node_search.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/all_of.h"
#include "link/endpoint.h"
#include "link/frames.h"
#include "proto/pc_number.h"
#include "records/state_files.h"

namespace qz::host {

namespace wire = proto::wire;

namespace {

constexpr auto attempt_limit = 10s;
constexpr auto patience = 4s;        // with the configured node, before others are tried beside it
constexpr auto healthy = 500ms;      // the present node is not left when it answers so soon
constexpr auto directory_age = 72h;  // nodes that were known so long ago are not looked for
constexpr auto keep_away = 300s;     // from a node that was left

Task<std::optional<quic::Address>> address_of(proto::DirectoryNode node) {
    const auto found = co_await link::resolve(node.host, node.port);
    if (!found || found->empty()) co_return std::nullopt;
    const auto v4 = std::ranges::find_if(*found, [](const auto& each) { return each.address().is_v4(); });
    co_return v4 == found->end() ? found->front() : *v4;
}

Result<std::string> number_in(const Result<proto::Wire>& reply) {
    if (!reply) return fail(reply.error());
    const auto* registered = std::get_if<wire::Registered>(&*reply);
    if (!registered) return link::unexpected(*reply);
    auto digits = proto::digits9(registered->public_id);
    if (!digits) return fail("номер не из 9 цифр");
    return std::move(*digits);
}

Task<> forever() {
    for (;;) co_await pause_for(1h);
}

}  // namespace

void NodeBook::leave(const std::string& node) {
    std::erase_if(left, [&](const Left& other) { return other.name == node; });
    left.push_back({node, Clock::now()});
}

void NodeBook::move_to(std::optional<std::string> node) {
    if (node == current) return;
    if (current) leave(*current);
    current = std::move(node);
}

const proto::DirectoryNode* NodeBook::find(std::string_view name) const {
    const auto found = std::ranges::find(nodes, name, &proto::DirectoryNode::name);
    return found == nodes.end() ? nullptr : &*found;
}

// Anew for each attempt: files that were missing may have been put back.
Task<Result<>> NodeSearch::read_trust() {
    auto found = co_await pool_.run(
        [certificate = cfg_.server_cert, key = cfg_.server_sign] { return server_material(certificate, key); });
    if (!found) co_return fail(found.error());
    trust_ = std::move(*found);
    co_return Result<>();
}

// The configured node against all others. The first link wins and ends the other attempt.
struct NodeSearch::Race {
    Timer others_start;
    int running = 2;
    std::optional<ServerConn> winner{};
    std::string home_failure{};

    // One attempt is over. Its task ends the race when it has won, or was the last one.
    Task<> over(Result<ServerConn> conn) {
        if (conn)
            winner = std::move(*conn);
        else if (--running)
            co_await forever();
    }
};

Task<Result<ServerConn>> NodeSearch::dial(quic::Address address) {
    auto link =
        co_await link::ControlLink::open(device_, address, cfg_.server_name, trust_.certificate, trust_.signing_key);
    if (!link) co_return fail(fmt::format("нет связи: {}", link.error().text));
    const auto digits = number_in(co_await link->call(wire::Register{device_.public_key, cfg_.computer_name}));
    if (!digits) co_return fail(fmt::format("номер не выдан: {}", digits.error().text));

    auto number = proto::grouped_number(*digits);
    pool_.post([file = cfg_.state_dir / "public_id.txt", number] { (void)secure_state::write(file, number); });
    co_return ServerConn{.link = std::move(*link), .number = std::move(number), .node = {}};
}

Task<bool> NodeSearch::refresh(const link::ControlLink& link) {
    auto directory = co_await link.directory();
    if (!directory) co_return false;
    pool_.post([file = cfg_.state_dir / "directory.bin", packed = std::move(directory->packed)] {
        (void)secure_state::write(file, packed);
    });
    book.nodes = std::move(directory->body.nodes);
    book.refreshed = Clock::now();
    co_return true;
}

Task<std::optional<std::string>> NodeSearch::node_at(quic::Address address) {
    for (const auto nodes = book.nodes; const auto& node : nodes)
        if (co_await address_of(node) == address) co_return node.name;
    co_return std::nullopt;
}

Task<proto::NodePing> NodeSearch::ping(proto::DirectoryNode node) {
    const auto address = co_await address_of(node);
    if (!address) co_return proto::NodePing{node.name, {}};
    co_return proto::NodePing{node.name, co_await link::ping_node(*address, cfg_.server_name, trust_.certificate)};
}

Task<std::vector<proto::NodePing>> NodeSearch::ping_all(std::vector<proto::DirectoryNode> nodes) {
    std::vector<Task<proto::NodePing>> pings;
    for (auto& node : nodes) pings.push_back(ping(std::move(node)));
    co_return co_await all_of(std::move(pings));
}

Task<std::optional<std::string>> NodeSearch::nearest(std::optional<std::string> avoided) {
    std::erase_if(book.left, [](const auto& node) { return elapsed(node.at) >= keep_away; });
    const auto pings = co_await ping_all(book.nodes);
    auto others = pings;
    std::erase_if(others, [&](const auto& ping) {
        return ping.name == avoided ||
               std::ranges::find(book.left, ping.name, &NodeBook::Left::name) != book.left.end();
    });
    if (auto best = proto::choose_lowest_ping(others)) co_return best;
    for (const auto& [name, at] : book.left)
        if (name != avoided &&
            std::ranges::any_of(pings, [&](const auto& ping) { return ping.name == name && ping.milliseconds; }))
            co_return name;
    co_return proto::choose_lowest_ping(pings);
}

Task<Result<ServerConn>> NodeSearch::dial_node(std::string name) {
    const auto* node = book.find(name);
    const auto address = node ? co_await address_of(*node) : std::nullopt;
    if (!address) co_return fail("адрес узла не найден");
    book.leave(name);  // until it has answered: one that hangs would be picked again and again
    auto conn = co_await dial(*address);
    if (!conn) co_return conn;
    std::erase_if(book.left, [&](const auto& node) { return node.name == name; });
    conn->node = std::move(name);
    co_return conn;
}

Task<> NodeSearch::home(Race& race, quic::Address address) {
    auto conn = co_await dial(address);
    if (!conn) {
        race.home_failure = conn.error().text;
        race.others_start.cancel();
    }
    co_await race.over(std::move(conn));
}

Task<> NodeSearch::elsewhere(Race& race) {
    co_await race.others_start.async_wait(as_value);
    const bool known = book.refreshed && elapsed(*book.refreshed) < directory_age;
    const auto best = known ? co_await nearest() : std::nullopt;
    co_await race.over(best ? co_await dial_node(*best) : fail("ни один узел не ответил"));
}

Task<Result<ServerConn>> NodeSearch::connect_server() {
    if (const auto trust = co_await read_trust(); !trust) co_return fail(trust.error());
    const auto limit = Clock::now() + attempt_limit;
    const auto late = fail("сервер не ответил за 10 секунд");
    const auto address = co_await within(attempt_limit, link::resolve_control(cfg_.control));
    if (!address) co_return late;
    if (!*address) co_return fail(address->error());

    Race race{Timer(co_await asio::this_coro::executor, patience)};
    if (!co_await within(limit - Clock::now(), first_of(home(race, **address), elsewhere(race)))) co_return late;
    if (!race.winner) co_return fail(race.home_failure);
    co_return std::move(*race.winner);
}

Task<Result<ServerConn>> NodeSearch::connect_node(std::optional<std::string> name) {
    if (const auto trust = co_await read_trust(); !trust) co_return fail(trust.error());
    if (auto conn = co_await within(attempt_limit, pick(std::move(name)))) co_return std::move(*conn);
    co_return fail("узел не ответил за 10 секунд");
}

Task<Result<ServerConn>> NodeSearch::pick(std::optional<std::string> name) {
    if (book.nodes.empty()) co_return fail("каталога нет");
    if (name) {
        if (!book.find(*name)) co_return fail(fmt::format("узел {} не из каталога", *name));
        co_return co_await dial_node(*name);
    }
    if (const auto* present = book.current ? book.find(*book.current) : nullptr)
        if (const auto answer = co_await within(healthy, ping(*present)); answer && answer->milliseconds)
            co_return fail("текущий узел отвечает");

    const auto best = co_await nearest(book.current);
    if (!best) co_return fail("ни один узел не ответил");
    co_return co_await dial_node(*best);
}

}  // namespace qz::host
