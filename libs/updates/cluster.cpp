/*
 * Settles which list of update servers is valid now, then asks those servers for the newest
 * release. open_cluster starts from the later of the saved and the built-in list and weighs it
 * against the control server's answer. It turns to the update servers themselves only when that
 * answer fails and the PC's own list is still in force. The chosen list is held against the clock,
 * saved in its signed form and returned with the key. connect and latest_release take that Cluster
 * by reference, so it must outlive their tasks.
 */
#include "updates/cluster.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "base/version.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "link/endpoint.h"
#include "link/frames.h"
#include "records/state_files.h"
#include "records/trusted_files.h"
#include "trust/built_in.h"

namespace qz::updates {

namespace wire = proto::wire;
using link::ControlLink;

namespace {

constexpr char file_name[] = "update-directory.bin";
// Two seconds go to each address of a server, four to the name lookup and all its addresses
// together. Two silent addresses therefore use up the time before a third is tried.
constexpr auto address_limit = 2s, connect_limit = 4s;
constexpr auto node_limit = 15s;  // for one server to give one answer, all in all
// Covers all of list_of_control: lookup, connection and answer.
constexpr auto control_limit = 10s;
constexpr std::uint64_t clocks_differ = 300;  // seconds

// The opened list for reading, beside the signed bytes it came from. The bytes are what gets
// saved, because the next start opens them with the key again.
struct SignedList {
    proto::UpdateDirectory list;
    Bytes packed;
};

// With now at 1000, a list issued at 1300 still counts and one issued at 1301 doesn't; a list that
// expires at 1000 is already out. Only the issue time gets the slack for differing clocks.
bool in_force(const proto::UpdateDirectory& list) {
    const auto now = std::uint64_t(unix_seconds());
    return now < list.expires_at && list.issued_at <= now + clocks_differ;
}

// The later one. A missing list gives way; two of the same time must be the same.
Result<std::optional<SignedList>> choose(std::optional<SignedList> older, std::optional<SignedList> newer) {
    // With both missing the result is a success that holds nothing, so a caller has to look inside
    // before using it.
    if (!older || !newer) return older ? std::move(older) : std::move(newer);
    if (older->list.issued_at != newer->list.issued_at)
        return older->list.issued_at > newer->list.issued_at ? std::move(older) : std::move(newer);
    if (older->list != newer->list) return fail("разные списки серверов обновлений с одним временем выпуска");
    return older;
}

// What this PC has by itself. A list that can't be read is as good as none: a new one replaces it.
std::optional<SignedList> open_own(const proto::PublicKey& key, std::string_view whose,
                                   Result<std::optional<Bytes>> packed) {
    // A missing list is normal and passes silently; one that can't be read or opened leaves a line
    // in the log.
    if (packed && !*packed) return std::nullopt;
    auto list = packed ? proto::open_update_directory(key, **packed) : fail(packed.error());
    if (list) return SignedList{std::move(*list), std::move(**packed)};
    diag("список серверов обновлений ({}) не принят: {}", whose, list.error().text);
    return std::nullopt;
}

// An empty table becomes nullopt, so open_own takes it for absent and doesn't log it as
// unreadable.
std::optional<Bytes> built_in() {
    if (trust::update_directory.size() == 0) return std::nullopt;
    return Bytes(trust::update_directory.begin(), trust::update_directory.end());
}

// The check passes the opened list out through a reference, which holds because `list` stays in
// this coroutine's frame during the call. It tests the dates too, so a list out of force counts as
// a failed answer and never gets as far as choose.
Task<Result<SignedList>> ask_for_list(const ControlLink& link) {
    proto::UpdateDirectory list;
    const auto check = [&list](const proto::PublicKey& key, ByteView packed) -> Result<> {
        auto opened = proto::open_update_directory(key, packed);
        if (!opened) return fail(opened.error());
        if (!in_force(*opened)) return fail("ответ сервера не подходит к дате и времени на этом ПК");
        list = std::move(*opened);
        return {};
    };
    auto packed = co_await link.update_directory(check);
    if (!packed) co_return fail(packed.error());
    co_return SignedList{std::move(list), std::move(*packed)};
}

// Reads origin.trust without testing it; open_cluster has done so before it calls this.
Task<Result<SignedList>> list_of_control(const Origin& origin) {
    const auto address = co_await link::resolve_control(origin.control);
    if (!address) co_return fail(address.error());
    const auto link = co_await ControlLink::open({}, *address, origin.server_name, origin.trust->certificate,
                                                 origin.trust->signing_key);
    if (!link) co_return fail(link.error());
    co_return co_await ask_for_list(*link);
}

// For people, who know of no lists: what the control server said, in their words.
std::string control_failure(std::string text) {
    // The longest phrase must come before "update-узлов", which is its ending. Otherwise the
    // ending would be replaced first and the whole phrase never found.
    constexpr std::pair<std::string_view, std::string_view> words[] = {
        {"каталог update-узлов", sentence::update_server},
        {"update-узлы", sentence::update_servers},
        {"update-узлов", "серверов обновлений"},
        {"update-узла", "сервера обновлений"}};
    for (const auto& [from, to] : words)
        for (auto at = text.find(from); at != text.npos; at = text.find(from, at + to.size()))
            text.replace(at, from.size(), to);
    constexpr auto subject = sentence::update_server;
    // Only the first ": " is looked at. If the subject follows it, what stands before is dropped;
    // a text that already begins with the subject stays, and any other gets the subject put in
    // front.
    if (const auto colon = text.find(": "); colon != text.npos && text.substr(colon + 2).starts_with(subject))
        return text.substr(colon + 2);
    return text.starts_with(subject) ? text : fmt::format("{} недоступен: {}", subject, text);
}

// The newest list that its own servers have. When they contradict each other, none of them is believed.
Task<SignedList> list_of_nodes(SignedList own, proto::PublicKey key) {
    // The servers asked are those of the list the PC started with, even if one of them answers
    // with a newer list that names others.
    const Cluster cluster{own.list, key};
    // The lambda is a coroutine that reaches its captures through the lambda object, so it has to
    // stay a named local that outlives each awaited task.
    const auto ask = [&](const proto::UpdateNode& node) -> Task<Result<SignedList>> {
        const auto link = co_await connect(cluster, node);
        if (!link) co_return fail(link.error());
        co_return co_await ask_for_list(*link);
    };
    auto best = own;
    for (const auto& node : cluster.list.nodes) {
        auto answer = co_await within(node_limit, ask(node));
        // The outer result is empty when time ran out, the inner one when the server failed.
        // Either way the next server is asked, and if all fail the own list is returned.
        if (!answer || !*answer) continue;
        auto chosen = choose(std::move(best), std::move(**answer));
        if (!chosen) {
            diag("{}: {}", node.name, chosen.error().text);
            // `best` has been moved from by now, and may have come from one of the servers in
            // dispute. The untouched copy is returned instead.
            co_return own;
        }
        best = std::move(**chosen);
    }
    co_return best;
}

// Tries the addresses in the order of the lookup and keeps the first link that opens. If none
// does, the caller learns the error of the last address only; the text set before the loop remains
// when the lookup gave no address.
Task<Result<ControlLink>> connect_any(const proto::UpdateNode& node, const proto::PublicKey& key) {
    const auto addresses = co_await link::resolve(node.host, node.port);
    if (!addresses) co_return fail(addresses.error());
    Error last{"DNS сервера обновлений не вернул адрес"};
    for (const auto& address : *addresses) {
        auto link = co_await within(address_limit, ControlLink::open({}, address, node.host, node.certificate, key));
        if (link && *link) co_return std::move(**link);
        last = link ? link->error() : Error{link::no_answer};
    }
    co_return fail(last);
}

}  // namespace

Task<Result<Cluster>> open_cluster(const Origin& origin) {
    if (!origin.trust) co_return fail(origin.trust.error());
    const auto& key = origin.trust->signing_key;
    const auto file = origin.state_dir / file_name;
    auto stored = co_await origin.pool.run(
        [file] { return setup::read_service_file_or_quarantine(file, proto::max_update_directory); });
    // The two lists may be equal, but if they share an issue time and differ in content, opening
    // the cluster ends here, before any server is asked.
    auto own = choose(open_own(key, file_name, std::move(stored)), open_own(key, "встроенный", built_in()));
    if (!own) co_return fail(own.error());

    Result<std::optional<SignedList>> chosen;
    auto fresh = co_await within(control_limit, list_of_control(origin));
    if (fresh && *fresh) {
        // The own list may win even against a fresh answer, if it was issued later. It may also be
        // expired or absent here, since the fresh one is already known to be in force.
        chosen = choose(std::move(*own), std::move(**fresh));
    } else if (*own && in_force((*own)->list)) {
        chosen = co_await list_of_nodes(std::move(**own), key);
    } else {
        co_return fail(fresh ? control_failure(fresh->error().text)
                             : "сервер обновлений не получен вовремя; доверенного кэша нет");
    }
    if (!chosen) co_return fail(chosen.error());
    auto& list = **chosen;
    // choose compares issue times only, so its winner may be an own list that isn't in force. Time
    // has also passed while servers were asked.
    if (!in_force(list.list)) co_return proto::fail(proto::bad_signature);

    // Only the packed bytes are moved away; list.list is still whole for the Cluster below. If
    // saving fails, the caller gets no cluster.
    const auto kept =
        co_await origin.pool.run([file, packed = std::move(list.packed)] { return secure_state::write(file, packed); });
    if (!kept) co_return fail("сервер обновлений не сохранён: " + kept.error().text);
    co_return Cluster{std::move(list.list), key};
}

// The node is taken by value, so a task that is stored and awaited later has its own copy; the
// cluster has to stay alive meanwhile.
Task<Result<ControlLink>> connect(const Cluster& cluster, proto::UpdateNode node) {
    if (std::uint64_t(unix_seconds()) >= cluster.list.expires_at)
        co_return fail("список серверов обновлений просрочен");
    auto link = co_await within(connect_limit, connect_any(node, cluster.key));
    if (!link) co_return fail(link::no_answer);
    co_return std::move(*link);
}

Task<Result<std::optional<SignedManifest>>> release_at(const ControlLink& node, proto::PublicKey key,
                                                       std::uint8_t component) {
    auto reply = co_await node.call(wire::UpdateLatest{component});
    if (!reply) co_return fail(reply.error());
    if (const auto* failure = std::get_if<wire::Failure>(&*reply)) {
        // Having no release is a proper answer and not a failure, so latest_release doesn't count
        // this server among the unreachable ones.
        if (failure->reason == wire::no_release) co_return std::nullopt;
        co_return fail(failure->reason);
    }
    auto* offer = std::get_if<wire::UpdateOffer>(&*reply);
    if (!offer) co_return link::unexpected(*reply);
    auto manifest = proto::open_update_manifest(key, offer->packed);
    if (!manifest) co_return fail(manifest.error());
    // The signature shows who issued the manifest, not that it is for the program that was asked
    // about.
    if (manifest->component != component) co_return fail("манифест другого компонента");
    co_return SignedManifest{std::move(*manifest), std::move(offer->packed)};
}

// Asks every server in turn, so one that lags behind or fails doesn't hide a newer release
// elsewhere. Failures matter only when no server answered.
Task<Result<std::optional<SignedManifest>>> latest_release(const Cluster& cluster, std::uint8_t component) {
    const auto ask = [&](const proto::UpdateNode& node) -> Task<Result<std::optional<SignedManifest>>> {
        const auto link = co_await connect(cluster, node);
        if (!link) co_return fail(link.error());
        co_return co_await release_at(*link, cluster.key, component);
    };
    std::vector<SignedManifest> offers;
    std::vector<std::string> failures;
    for (const auto& node : cluster.list.nodes) {
        auto answer = co_await within(node_limit, ask(node));
        if (!answer || !*answer) {
            failures.push_back(fmt::format("{}: {}", node.name, answer ? answer->error().text : link::no_answer));
            continue;
        }
        if (!**answer) continue;
        auto& offer = ***answer;
        // Equal manifests of one version may pile up in offers, which does no harm. Different ones
        // under the same version leave no way to choose, so nothing is offered.
        for (const auto& earlier : offers)
            if (earlier.manifest.version == offer.manifest.version && earlier.manifest != offer.manifest)
                co_return fail("зеркала содержат разные манифесты одной версии");
        offers.push_back(std::move(offer));
    }
    // A list without servers ends here too, as 0 equals 0, and isn't mistaken for having no
    // release.
    if (failures.size() == cluster.list.nodes.size())
        co_return fail(fmt::format("{} недоступны: {}", sentence::update_servers, fmt::join(failures, "; ")));
    if (offers.empty()) co_return std::nullopt;
    // Compares parsed versions, not their text; among equals the first offer is taken.
    co_return std::move(*std::ranges::max_element(
        offers, {}, [](const SignedManifest& offer) { return parse_version(offer.manifest.version); }));
}

}  // namespace qz::updates
