#include "host/engine/runner.h"

#include "channel/sentences.h"
#include "channel/service/local_server.h"
#include "diag/log.h"
#include "diag/tasks.h"
#include "host/commands/commands.h"
#include "host/engine/server.h"
#include "host/engine/set_up.h"
#include "host/engine/turn.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/sent_away.h"
#include "lifecycle/install/recovery.h"
#include "lifecycle/leftovers.h"
#include "lifecycle/relaunch.h"
#include "records/install_journal.h"
#include "records/trusted_files.h"
#include "screen/sound.h"

namespace qz::host {

namespace {

constexpr auto look_at_gate = 100ms;
constexpr auto server_patience = 1500ms;  // programs that come later find its news settled
constexpr auto farewell = 300ms;          // until relays and the server have passed on the last words
constexpr auto longest_pause = 8s;        // between two failed runs
constexpr int hopeless = 4;               // so many failed runs in a row, each shorter than a good one
constexpr auto good_run = 1min;

Task<> park() {
    for (;;) co_await pause_for(1h);
}

// Whether an installer has started us and waits for what we do: a release may crash only when it works.
bool is_tried(const platform::Path& state_dir) {
    const auto journal = records::read_install_journal(state_dir);
    return journal && *journal && (*journal)->phase == records::InstallJournal::Phase::Registered;
}

Task<> end_by_server(Host& host, std::string session) { (void)co_await host.server.hangup(std::move(session)); }

// Nobody else tells the other ends what is over now. Who works here by way of a server may yet come back.
Task<> say_farewell(Host& host) {
    bool said = false;
    const auto end = [&](link::PathFollower& path, const std::string& session, bool by_server) {
        path.send_control(proto::control::HangUp{});
        if (by_server) host.tasks.spawn("farewell", end_by_server(host, session));
        said = true;
    };
    host.seats.each([&](Seat& seat) {
        if (seat.lan || seat.viewer() || seat.guest.stage == Guest::asks_person)
            end(seat.path, seat.session, !seat.lan);
    });
    for (const auto& [user, run] : host.hand_outs)
        for (const auto& target : run.targets) end(target->path, target->session, true);
    if (!said) co_return;
    co_await pause_for(farewell);
    co_await host.tasks.end();
}

// One run of the host. Ends with the reason when it can't start, or when the gate is sealed.
Task<std::string> run_once(Loop& loop, Pool& pool, const HostCfg& cfg, RecoveryBook& book,
                           std::optional<GatePass>& pass, lifecycle::InstallationGate& gate) {
    auto prepared = co_await pool.run([cfg, pass] { return prepare(cfg, pass); });
    if (!prepared) co_return prepared.error().text;
    pass = prepared->gate;
    Host host(loop, pool, cfg, book, std::move(prepared->key));
    host.net.search.book = std::move(prepared->nodes);
    host.account.credentials = std::move(prepared->account);
    host.number = std::move(prepared->number);
    host.why_new = prepared->why_new;
    host.access_hash = std::move(prepared->access_hash);
    host.feed.show_logon_screen(host.access_hash.has_value());
    host.factor_hash = std::move(prepared->factor_hash);
    host.relay_certificate = std::move(prepared->relay_certificate);
    host.lan.rules.allowed = std::move(prepared->lan_allowed);
    recall_sent_away(host);

    std::string failure;
    std::exception_ptr cancelled;
    std::optional<LocalServer> programs;  // until the very end: a window that loses its service looks for another one
    try {
        host.sound_device = sound::configured_device(cfg.state_dir);
        start_turning(host, gate);
        connect_server(host);
        const auto settles = [&] { return host.net.connecting || host.items_in_hand; };
        for (const auto limit = Clock::now() + server_patience; settles() && Clock::now() < limit;)
            co_await pause_for(look_at_gate);
        if (host.net.connecting)
            diag("сервер пока не ответил, работает режим локальной сети");
        else if (!host.server.connected())
            diag("сервера нет ({}), работает режим локальной сети", host.net.failure);

        start_lan(host);
        programs.emplace(loop, *pass, [&host](HostCmd cmd) { return obey(host, std::move(cmd)), true; });
        // An earlier service may still hold the pipe.
        if (cfg.pipe) programs->serve_pipe(*cfg.pipe, [&pool] { pool.post(lifecycle::end_leftover_services); });
        const auto tcp = cfg.local_tcp ? std::optional(programs->serve_tcp(*cfg.local_tcp)) : std::nullopt;
        if (!tcp || *tcp) {
            if (tcp && cfg.tcp_ready) cfg.tcp_ready(**tcp);
            while (!gate.sealed() && host.failure.empty()) co_await host.leaving.wait();
            failure = host.failure;
        } else {
            failure = tcp->error().text;
        }
    } catch (...) {
        cancelled = std::current_exception();
    }
    // A cancelled task can't await anything before this.
    co_await asio::this_coro::reset_cancellation_state(asio::disable_cancellation());
    co_await host.tasks.end();
    co_await say_farewell(host);
    if (cancelled) std::rethrow_exception(cancelled);
    co_await asio::this_coro::reset_cancellation_state();
    co_return failure;
}

}  // namespace

Task<> run_host(Loop& loop, Pool& pool, HostCfg cfg, lifecycle::InstallationGate& gate) {
    for (; !lifecycle::installation_complete(setup::install_dir()) && !is_tried(cfg.state_dir);
         co_await pause_for(look_at_gate))
        if (gate.decide(false)) co_await park();

    const auto windows = start_thread("восстановление окон", [folder = cfg.state_dir](const std::stop_token& stop) {
        lifecycle::finish_relaunching_windows(folder, stop);
    });
    RecoveryBook book;
    std::optional<GatePass> pass;
    int failures = 0;
    for (std::chrono::seconds pause = 1s;; pause = std::min<std::chrono::seconds>(2 * pause, longest_pause)) {
        if (gate.sealed()) co_await park();
        const auto begun = Clock::now();
        std::string failure;
        try {
            failure = co_await run_once(loop, pool, cfg, book, pass, gate);
        } catch (const boost::system::system_error& error) {
            if (error.code() == asio::error::operation_aborted) throw;
            failure = error.what();
        } catch (const std::exception& error) {
            failure = error.what();
        }
        if (gate.sealed()) co_await park();
        diag("{}переподключение через {} с: {}", sentence::log_offline, pause.count(), failure);
        failures = elapsed(begun) < good_run ? failures + 1 : 1;
        // For the service manager that is a crash: a release whose host never works is taken back, too.
        if (cfg.harden_state && failures >= hopeless && install::last_installation() == install::Unsettled::on_trial)
            std::_Exit(1);
        for (const auto next = Clock::now() + pause; Clock::now() < next; co_await pause_for(look_at_gate))
            if (gate.decide(false)) co_await park();
    }
}

}  // namespace qz::host
