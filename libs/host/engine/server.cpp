#include "host/engine/server.h"

#include "base/product.h"
#include "base/share.h"
#include "base/text.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "host/commands/account.h"
#include "host/commands/hand_out.h"
#include "host/commands/window.h"
#include "host/engine/pushes.h"
#include "host/sessions/access.h"
#include "host/sessions/diagnostics.h"
#include "host/sessions/ends.h"
#include "host/sessions/feeds.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/session_lists.h"
#include "link/frames.h"
#include "platform/machine.h"
#include "platform/sessions.h"
#include "proto/pc_number.h"

namespace qz::host {

namespace {

constexpr auto beat_every = 5s;
constexpr auto beat_limit = 7s;
constexpr int beats_missed = 3;  // in a row: the link is given up
constexpr auto silence_limit = 15s;
constexpr std::size_t round_trips_kept = 4;
constexpr auto rise_limit = 40ms;  // of the round trips: another node may be nearer
constexpr auto directory_age = 24h;
constexpr auto directory_limit = 5s;
constexpr auto hello_limit = 5s;
constexpr unsigned most_pushes = 16;     // that wait here
constexpr auto look_again = 50ms;        // whether some have been handled
constexpr int most_of_link = 1'000'000;  // pushes: the connection keeps 180 bytes of each
constexpr auto price = 10ms;             // of each: sessions with other PCs go on whatever the server does
constexpr auto screens_silent = 8s;      // a PC that shows its screens names them every 5 s
constexpr auto waits_outside = 6min;     // longer than any PC waits for a password or an answer
constexpr auto report_again = 1s;        // a lost path that the server did not hear of

void search_node(Host& host);
Task<> attempt(Host& host, Task<Result<ServerConn>> search, bool ServerState::* running);

void lose_link(Host& host, std::string_view reason) {
    diag("связь с сервером потеряна: {}", reason);
    ++host.net.link;
    host.server = link::ControlLink(host.server.device());
    host.account.sign_out();
    host.account.claimed_names.clear();
    fanout_admin(host.programs, everybody, event::OrgSignedOut{});
    tell(host, "Нет связи с сервером. Служба продолжает попытки восстановить подключение");
    fanout(host.programs, link_state(host));
    if (!host.net.searching) connect_server(host);
}

// The server keeps what is too much for now.
Task<> take_pushes(Host& host, unsigned link) {
    Share share;
    for (int taken = 0;; co_await pause_for(share.take(price))) {
        while (host.net.pushes_waiting >= most_pushes && host.net.link == link) co_await pause_for(look_again);
        if (host.net.link != link) co_return;
        auto push = co_await host.server.next_push();
        if (host.net.link != link) co_return;
        if (!push) co_return lose_link(host, push.error().text);
        if (++taken == most_of_link) co_return lose_link(host, "новое соединение");
        host.net.heard = Clock::now();
        ++host.net.pushes_waiting;
        host.control([push = std::move(*push)](Host& host) mutable -> Task<> {
            --host.net.pushes_waiting;
            co_await route_push(host, std::move(push));
        });
    }
}

proto::HostInfo collect_facts() {
    const auto load = cpu_and_uptime();
    const auto memory = platform::memory();
    const auto session = platform::console_session();
    return {.os = std::string(first_chars(without_controls(platform::system_name()), 80)),
            .uptime_secs = load.uptime_secs,
            .cpu_load = load.percent,
            .ram_percent = std::uint8_t(memory ? 100 - 100 * memory->available / memory->total : 0),
            .user_session = session && session->user};
}

bool rising(const std::vector<std::chrono::milliseconds>& times) {
    return times.size() >= 3 && std::ranges::adjacent_find(times, std::greater_equal()) == times.end() &&
           times.back() >= times.front() + rise_limit;
}

Task<> beat(Host& host, unsigned link) {
    int missed = 0;
    std::vector<std::chrono::milliseconds> round_trips;  // the last ones
    // The first one at once: until then the server does not know whether this PC is entered by a password.
    for (auto& net = host.net; net.link == link; co_await pause_for(beat_every)) {
        const Instant sent = Clock::now();
        const auto answer = co_await within(
            beat_limit, host.server.heartbeat(host.access_hash.has_value(), password_epoch(host.cfg.state_dir)));
        if (net.link != link) co_return;
        if (answer && !*answer) co_return lose_link(host, answer->error().text);
        if (!answer) {
            if (++missed == beats_missed) co_return lose_link(host, "сервер не отвечает");
            diag("heartbeat без ответа {}/{}: линк держим, транспорт переживает краткий провал", missed, beats_missed);
            continue;
        }
        missed = 0;
        net.heard = Clock::now();
        round_trips.push_back(std::chrono::duration_cast<std::chrono::milliseconds>(net.heard - sent));
        if (round_trips.size() > round_trips_kept) round_trips.erase(round_trips.begin());
        if (rising(round_trips)) search_node(host);
        // Measuring takes a while, and passwords are judged on the same threads.
        if (!std::exchange(net.measuring, true))
            host.on_pool(collect_facts, [](Host& host, proto::HostInfo facts) {
                host.net.measuring = false;
                host.mention(proto::wire::HostInfoPublish{std::move(facts)});
            });
        const auto& known = net.search.book.refreshed;
        if (!known || elapsed(*known) >= directory_age)
            co_await within(directory_limit, net.search.refresh(host.server));
    }
}

// Signs in at the node. Only the link that is taken next does so, one at a time: the server knows the last one alone.
Task<bool> lets_in(Host& host, const ServerConn& conn) {
    auto accepted = co_await within(hello_limit, conn.link.hello(*proto::digits9(conn.number)));
    if (!accepted) accepted = fail(link::no_answer);
    if (*accepted) co_return true;
    host.net.failure = fmt::format("сервер не принял ключ: {}", accepted->error().text);
    // Otherwise the server may know that link by now, and not the present one.
    if (host.server.connected() && accepted->error().code != link::refused) lose_link(host, host.net.failure);
    auto& search = host.net.search;
    const auto name = conn.node ? conn.node : co_await search.node_at(conn.link.node());
    if (name) search.book.leave(*name);
    if (!conn.node && !host.server.connected()) {
        search.book.current.reset();
        search_node(host);
    }
    co_return false;
}

void take_link(Host& host, ServerConn& conn) {
    auto& net = host.net;
    diag("{}, номер {}", sentence::log_online, proto::masked_number(conn.number));
    host.server = std::move(conn.link);
    host.mention(proto::wire::Product{std::uint8_t(Role::Client), std::string(product::client.version)});
    ++net.link;
    net.heard = Clock::now();
    host.tasks.spawn("pushes", take_pushes(host, net.link));
    host.tasks.spawn("heartbeat", beat(host, net.link));
}

Task<> sign_in_again(Host& host) {
    if (const auto& known = host.account.credentials)
        co_await sign_in(host, {known->login, known->password.clone(), known->user}, true);
}

// The server names another node on which the sessions go on.
Task<bool> follow(Host& host, const proto::wire::ConnectElsewhere& there) {
    const auto address = co_await link::resolve_control(fmt::format("{}:{}", there.control_host, there.control_port));
    if (!address) co_return false;
    auto conn = co_await host.net.search.dial(*address);
    if (!conn || !co_await lets_in(host, *conn)) co_return false;
    take_link(host, *conn);
    host.net.search.book.move_to(co_await host.net.search.node_at(*address));
    co_await sign_in_again(host);
    co_return true;
}

// A session of which the server knows nothing goes on as long as its road does.
void server_forgot(Host& host, const std::string& session) {
    if (auto* seat = host.seats.incoming.by_id(session); seat && !seat->reachable()) seat->end();
    if (const auto* seat = host.seats.outgoing.by_id(session); seat && !seat->reachable()) {
        host.book.plan(*seat, Resume::link_lost);
        lose_session(host, session);
    }
    target_forgotten(host, session);
}

// Tells the server on a new link which sessions there are. It may send us on to another node, once.
Task<> announce_sessions(Host& host, bool moved = false) {
    std::vector<std::string> sessions;
    host.seats.each([&](const Seat& seat) {
        if (!seat.lan) sessions.push_back(seat.session);
    });
    for (const auto& [user, run] : host.hand_outs)
        for (const auto& target : run.targets) sessions.push_back(target->session);
    for (const auto& session : sessions) {
        const auto redirect = co_await host.server.path_down(session);
        if (redirect && *redirect && !moved && co_await follow(host, **redirect))
            co_return co_await announce_sessions(host, true);
        if (!redirect && redirect.error().code == link::refused) server_forgot(host, session);
    }
}

// A nearer node than the configured one, beside whose link this goes on.
Task<Result<ServerConn>> find_nearer(Host& host, quic::Address home, unsigned link) {
    auto& search = host.net.search;
    co_await within(directory_limit, search.refresh(host.server));
    const auto here = co_await search.node_at(home);
    const auto best = co_await search.nearest();
    if (host.net.link != link) co_return fail("новое соединение");
    // To be back at the node of before is no news.
    if (best != search.book.current) search.book.current = here;
    if (!best || best == here) co_return fail("ближе узла нет");
    co_return co_await search.connect_node(best);
}

Task<> adopt(Host& host, ServerConn conn) {
    if (!co_await lets_in(host, conn)) co_return;
    auto& net = host.net;
    auto& book = net.search.book;
    const bool was_offline = !host.server.connected();
    host.number = conn.number;
    host.lan.rules.number = proto::digits9(conn.number);
    take_link(host, conn);
    if (!conn.node) {
        if (!std::exchange(net.searching, true))
            host.tasks.spawn("node",
                             attempt(host, find_nearer(host, host.server.node(), net.link), &ServerState::searching));
    } else if (conn.node != book.current) {
        book.move_to(conn.node);
        diag("узел связи сменился: {}", *conn.node);
        tell(host, fmt::format("Узел связи сменился: {}", *conn.node));
        net.node_offer = std::move(conn.node);
    }
    co_await sign_in_again(host);
    co_await announce_sessions(host);
    host.tasks.spawn("consents", pass_consents(host));
    if (!was_offline || !host.server.connected()) co_return;  // lost again meanwhile
    tell(host, "Связь с сервером восстановлена");
    greet_again(host);
    fanout(host.programs, link_state(host));
}

// Runs an attempt, and hands in its result as a control item.
Task<> attempt(Host& host, Task<Result<ServerConn>> search, bool ServerState::* running) {
    Result<ServerConn> conn = fail("");
    try {
        conn = co_await std::move(search);
    } catch (const std::exception& error) {
        conn = fail(error.what());
    }
    host.control([running, conn = std::move(conn)](Host& host) mutable -> Task<> {
        host.net.*running = false;
        if (!conn)
            host.net.failure = std::move(conn.error().text);
        else if (!host.server.connected() || running == &ServerState::searching)
            co_await adopt(host, std::move(*conn));
    });
}

// A node that did not hear of it is told again.
Task<> report_loss(Host& host, std::uint64_t serial, std::string session) {
    for (const Seat* seat; (seat = host.seats.by_serial(serial)) && seat->path.lost();
         co_await pause_for(report_again)) {
        const auto told = co_await host.server.path_down(session);
        if (told) co_return;
        if (told.error().code == link::refused) co_return server_forgot(host, session);
    }
}

void search_node(Host& host) {
    if (std::exchange(host.net.searching, true)) return;
    auto search = host.net.search.connect_node(std::exchange(host.net.wanted_node, {}));
    host.tasks.spawn("node", attempt(host, std::move(search), &ServerState::searching));
}

}  // namespace

void connect_server(Host& host) {
    if (std::exchange(host.net.connecting, true)) return;
    host.tasks.spawn("server", attempt(host, host.net.search.connect_server(), &ServerState::connecting));
}

void look_after_server(Host& host) {
    offer_node(host);
    if (host.net.wanted_node || (host.server.connected() && elapsed(host.net.heard) >= silence_limit))
        search_node(host);
}

void call_missing_server(Host& host) {
    if (!host.server.connected()) connect_server(host);
}

void offer_node(Host& host) {
    auto& offer = host.net.node_offer;
    if (!offer || std::ranges::none_of(host.programs, [](const auto& program) { return program->role == Role::Admin; }))
        return;
    fanout_admin(host.programs, everybody, event::NodeOffer{std::move(*offer)});
    offer.reset();
}

void report_lost_paths(Host& host) {
    host.seats.each([&](Seat& seat) {
        if (!seat.path.lost()) {
            if (std::exchange(seat.loss_reported, false) && seat.reachable()) tell_road(host, seat);
            // A relay tells only after half a minute that the other end has gone, and a picture that has stopped looks
            // like a still screen. Of one that has never come there it doesn't tell at all.
            const bool shown = !seat.video_in.monitors.empty();
            if (seat.path.relayed() && (shown || seat.outside()) &&
                elapsed(seat.path.heard()) >= (shown ? screens_silent : waits_outside))
                seat.path.take_for_lost();
        } else if (!std::exchange(seat.loss_reported, true)) {
            if (seat.viewer())
                tell_about(host, seat.about(),
                           seat.lan ? "Связь с тем ПК прервалась. Ждём, пока она вернётся. Если он перезапущен, "
                                      "подключитесь ещё раз"
                                    : "Связь с тем ПК прервалась. Ищем новый путь");
            if (!seat.lan) host.tasks.spawn("path", report_loss(host, seat.serial, seat.session));
        }
    });
}

}  // namespace qz::host
