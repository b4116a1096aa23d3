// The parent of this PC's services: starts them, hands them orders, starts them again when they crash or hang, takes
// back a release that keeps crashing and an installation that was killed, and tells them who is at the screen.
// Registrations are made with platform/service_manager.h. Services end with this program.
#include <systemd/sd-daemon.h>
#include <unistd.h>

#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/signal_set.hpp>
#include <csignal>
#include <map>
#include <set>

#include "diag/log.h"
#include "diag/tasks.h"
#include "lifecycle/install/recovery.h"
#include "lifecycle/installation_gate.h"
#include "lifecycle/registration.h"
#include "logons.h"
#include "platform/errors.h"
#include "platform/linux/service_records.h"
#include "platform/machine.h"
#include "platform/processes.h"
#include "platform/program_version.h"
#include "records/trusted_files.h"

using namespace qz;
using namespace qz::platform;
using install::Unsettled;

namespace {

constexpr auto question_limit = 5s;             // for whoever connects to say what he wants
constexpr int most_of_one_user = 16;            // connections
constexpr auto order_limit = 30s;               // for a service to answer an order, and for all to stop with us
constexpr auto crashes_forgotten = 24h;         // after which the first crash counts as the first again
constexpr Clock::duration longest_pause = 30s;  // before a service that can't be started is tried again
constexpr auto installer_limit = 10min;         // for whoever holds the install lock to start it

constexpr auto look_for_killed = 2s, undo_again = 10s;  // installers
constexpr int trial = 10min / look_for_killed;          // looks: PCs sleep, so time says nothing
constexpr int most_crashes_on_trial = 2;
constexpr int most_unanswered = 3;  // questions in a row, not a time: PCs sleep
constexpr int signs_of_life = 4;    // of this program, within the silence that makes systemd end it

// How closely all is watched: often while an installer is at work or a release on trial, else hardly ever.
struct Care {
    Clock::duration look;               // until the next one at the last installation
    Clock::duration question;           // until the next one to a service
    std::chrono::microseconds silence;  // of this program, until systemd ends it
};
constexpr Care urgent{look_for_killed, 5s, 20s}, at_rest{1min, 1min, 4min};

constexpr std::initializer_list<std::string_view> for_us_alone{"QZ_SESSION", "QZ_SERVICE_CONTROL", "NOTIFY_SOCKET"};
constexpr std::string_view undo_option = "--undo-installation", take_back_option = install::take_back_option;

struct Running {
    Running(Loop& loop, Child child) : child(std::move(child)), answers(loop), hung_up(loop) {}
    Child child;
    ServiceStatus status{{.state = service_start_pending}};
    Pipe* link = nullptr;  // once it has called
    Inbox<std::uint32_t> answers;
    int unanswered = 0;  // questions
    Signal hung_up;
};

struct Crashes {
    std::size_t count = 0;
    Instant last;
};

class Manager {
public:
    explicit Manager(Loop& loop) : loop_(loop) {}

    // Programs that were exchanged halfway may not run at all: that is mended first.
    Task<> keep_all() {
        for (bool started = false;;) {
            const auto last = install::last_installation();
            const bool failed = last == Unsettled::killed && !co_await undo(undo_option);
            if (!started) started = start_all();
            care_ = started && last == Unsettled::nothing ? at_rest : urgent;
            if (last != Unsettled::on_trial)
                looks_on_trial_ = crashes_on_trial_ = 0;
            else if (++looks_on_trial_ >= trial)
                install::end_trial();
            next_look_.expires_after(failed ? undo_again : care_.look);
            co_await next_look_.async_wait(as_value);
        }
    }

    Task<> show_life() {
        // The system tells all who listen on its bus of each "ready".
        for (std::string_view ready = "READY=1\n";; ready = "") {
            sd_notify(false, fmt::format("{}WATCHDOG=1\nWATCHDOG_USEC={}", ready, care_.silence.count()).c_str());
            co_await pause_for(care_.silence / signs_of_life);
        }
    }

    Task<> accept(PipeServer& server) {
        for (;;)
            if (auto pipe = co_await server.accept())
                spawn(loop_, "service manager", talk(std::move(*pipe)));
            else
                co_await pause_for(1s);
    }

    Task<> stop_all() {
        awaited_.clear();
        std::vector<std::string> names;
        for (const auto& [name, running] : running_) names.push_back(name);
        for (const auto& name : names)
            spawn(loop_, name, [](Manager& me, std::string name) -> Task<> {
                // One that has only just started doesn't take orders yet.
                while (me.running_.contains(name) && !co_await me.stop(name)) co_await pause_for(20ms);
            }(*this, name));
        for (const auto end = Clock::now() + order_limit; !running_.empty() && Clock::now() < end;)
            co_await pause_for(20ms);
    }

private:
    // False when it isn't known now which ones there are.
    bool start_all() {
        (void)change_service_records([](ServiceRecords& all) -> Result<> {
            std::erase_if(all, [](const auto& each) { return each.second.doomed; });
            return {};
        });
        const auto all = service_records();
        if (!all) diag("{}", all.error().text);
        for (const auto& [name, record] : all.value_or(ServiceRecords()))
            if (record.config.automatic && !start(name)) spawn(loop_, name, start_again(name, 1s));
        return all.has_value();
    }

    // Until it runs, is registered no more, or somebody has stopped it.
    Task<> start_again(std::string name, Clock::duration pause) {
        for (awaited_.insert(name); awaited_.contains(name); pause = std::min(2 * pause, longest_pause)) {
            co_await pause_for(pause);
            // An installer exchanges its program, and starts it.
            for (const auto end = Clock::now() + installer_limit;
                 !lifecycle::installation_complete(setup::install_dir()) && Clock::now() < end;)
                co_await pause_for(look_for_killed);
            if (!awaited_.contains(name)) co_return;
            const auto started = start(name);
            if (!started && (started.error().code == service_runs || lifecycle::is_gone(started.error())))
                awaited_.erase(name);
        }
    }

    // In a process of its own, which outlives this one: the old programs may include another manager.
    Task<bool> undo(std::string_view option) {
        diag("{}: возвращается прежняя служба",
             option == undo_option ? "установщик был прерван" : "новая версия службы завершается сбоем");
        auto undo = platform::start({.program = own_image(),
                                     .arguments = {std::string(option)},
                                     .environment = own_environment(for_us_alone),
                                     .outlives_service = true});
        if (!undo) {
            diag("{}", undo.error().text);
            co_return false;
        }
        co_await end_of(*undo);
        co_return undo->exit_code() == 0;
    }

    Task<> end_of(const Child& child) {
        asio::posix::stream_descriptor end(loop_);
        boost::system::error_code error;
        end.assign(dup(child.handle()), error);
        if (!error) co_await end.async_wait(end.wait_read, as_value);
        while (!child.ended()) co_await pause_for(look_for_killed);
    }

    Result<> start(const std::string& name) {
        if (running_.contains(name)) return fail("", service_runs);
        const auto config = service_config(name);
        if (!config) return fail(config.error());
        const std::string_view command = config->command;
        if (command.size() < 3 || !command.starts_with('"') || command.find('"', 1) != command.size() - 1)
            return os_failure(command, EINVAL);

        Launch launch{.program = command.substr(1, command.size() - 2),
                      .environment = own_environment(for_us_alone),
                      .output = STDERR_FILENO,
                      .dies_with_us = true};
        launch.environment.push_back(std::string("QZ_SERVICE_CONTROL=") + manager_pipe);
        auto child = platform::start(launch);
        if (!child) {
            diag("{}: {}", name, child.error().text);
            return fail(child.error());
        }
        auto running = std::make_shared<Running>(loop_, std::move(*child));
        running->status.process = running->child.id();
        running_[name] = running;
        awaited_.erase(name);
        spawn(loop_, name, watch(name, running));
        return {};
    }

    Task<> watch(std::string name, std::shared_ptr<Running> running) {
        co_await end_of(running->child);
        // What it said last may still be on its way.
        while (running->link) co_await running->hung_up.wait();
        running_.erase(name);
        next_look_.cancel();  // an installer may have stopped it
        const auto code = running->child.exit_code().value_or(0);
        (void)change_service_records([&](ServiceRecords& all) -> Result<> {
            if (const auto record = all.find(name); record != all.end() && record->second.doomed) all.erase(record);
            return {};
        });
        if (running->status.state == service_stopped) co_return;

        const auto config = service_config(name);
        diag("{}: конец без отчёта, код {}", name, code);
        // One whose record can't be read for want of room is there all the same.
        if (config ? config->restart_after.empty() : lifecycle::is_gone(config.error())) co_return;
        auto& crashes = crashes_[name];
        if (elapsed(crashes.last) > crashes_forgotten) crashes.count = 0;
        crashes.last = Clock::now();
        const auto pauses = config ? config->restart_after : std::vector<std::uint32_t>{1000};
        const auto wait = pauses[std::min(crashes.count++, pauses.size() - 1)];
        if (install::last_installation() == Unsettled::on_trial && ++crashes_on_trial_ >= most_crashes_on_trial)
            co_await undo(take_back_option);
        co_await start_again(name, std::chrono::milliseconds(wait));
    }

    Task<Result<>> stop(std::string name) {
        awaited_.erase(name);
        const auto found = running_.find(name);
        if (found == running_.end()) co_return fail("", service_not_running);
        const auto running = found->second;
        if (!running->link || !(running->status.controls & accepts_stop)) co_return fail("", service_silent);
        if (!co_await write_line(*running->link, {{"control", ServiceLink::stop}})) co_return fail("", service_silent);
        const auto answer = co_await within(order_limit, running->answers.pop());
        if (!answer) co_return fail("", service_silent);
        if (*answer) co_return fail("", *answer);
        co_return Result<>();
    }

    // One connection: a question or an order of some program, or a service that we started.
    Task<> talk(Pipe pipe) {
        const auto peer = peer_of(pipe);
        // No user of this PC may take the manager away from the others.
        if (!peer) co_return;
        auto& of_user = talking_[peer->user];
        if (!of_user) of_user = std::make_shared<char>();
        if (of_user.use_count() > most_of_one_user) co_return;
        const auto one_of_them = of_user;  // which may outlive this manager
        std::string rest;
        const auto request = co_await within(question_limit, read_line(pipe, rest));
        if (!request) co_return;
        const std::string what = request->value("do", ""), name = request->value("service", "");
        if (what == "serve") {
            for (const auto& [_, running] : running_)
                if (running->status.process == peer->process) co_return co_await serve(pipe, rest, running);
            co_return;
        }

        Json answer = Json::object();
        if (what == "status") {
            const auto found = running_.find(name);
            answer = found == running_.end() ? ServiceStatus() : found->second->status;
        } else if (peer->user != 0 && peer->user != geteuid()) {
            answer["error"] = int(denied);
        } else if (const auto done = what == "start" ? start(name) : co_await stop(name); !done) {
            answer["error"] = done.error().code;
        }
        (void)co_await write_line(pipe, answer);
    }

    Task<> serve(Pipe& pipe, std::string& rest, std::shared_ptr<Running> running) {
        running->link = &pipe;
        const struct HangUp {
            Running& running;
            ~HangUp() {
                running.link = nullptr;
                running.answers.close();
                running.hung_up.raise();
            }
        } at_the_end{*running};
        co_await first_of(hear(pipe, rest, *running), question(pipe, *running));
    }

    static Task<> hear(Pipe& pipe, std::string& rest, Running& running) try {
        while (const auto line = co_await read_line(pipe, rest)) {
            if (line->contains("answer")) running.answers.push(line->at("answer").get<std::uint32_t>());
            if (!line->contains("report")) continue;
            const auto process = running.status.process;
            running.status = line->at("report").get<ServiceStatus>();
            running.status.process = process;
            running.unanswered = 0;
        }
    } catch (const Json::exception& error) {
        diag("служба {}: {}", running.status.process, error.what());
    }

    Task<> question(Pipe& pipe, Running& running) {
        for (;;) {
            co_await pause_for(care_.question);
            if (running.child.ended() || !(running.status.controls & answers_questions)) continue;
            if (running.unanswered == most_unanswered) {
                diag("служба {} не отвечает и завершается принудительно", running.status.process);
                if (const auto killed = running.child.kill(); !killed) diag("{}", killed.error().text);
            } else {
                ++running.unanswered;
                (void)co_await write_line(pipe, {{"control", ServiceLink::question}});
            }
        }
    }

    Loop& loop_;
    std::map<std::string, std::shared_ptr<Running>> running_;
    std::set<std::string> awaited_;  // crashed, or couldn't be started
    std::map<std::string, Crashes> crashes_;
    Care care_ = urgent;
    Timer next_look_{loop_};
    int looks_on_trial_ = 0, crashes_on_trial_ = 0;           // of a release that may still be taken back
    std::map<std::uint32_t, std::shared_ptr<void>> talking_;  // to each user, held once by every connection
};

int undo(std::string_view option) {
    for (const int signal : {SIGHUP, SIGINT, SIGTERM}) std::signal(signal, SIG_IGN);
    const auto undone = option == undo_option ? install::undo_killed_installation() : install::take_back_release();
    if (!undone) diag("прерванная установка не отменена: {}", undone.error().text);
    return undone ? 0 : 1;
}

}  // namespace

int main(int count, char** words) {
    if (tells_version(count, words)) return 0;
    complete_streams();
    diag_panics();
    allow_many_handles();
    if (count == 2 && (words[1] == undo_option || words[1] == take_back_option)) return undo(words[1]);
    Loop loop;
    // Services and installers have a pipe that nobody else can fill.
    auto for_all = PipeServer::open(loop, manager_pipe, PipeUsers::everyone),
         for_us = PipeServer::open_for(loop, manager_pipe, geteuid());
    if (!for_all || !for_us) {
        fmt::print(stderr, "{}\n", (for_all ? for_us : for_all).error().text);
        return 1;
    }
    // Started from somebody's desktop, that is the only one.
    const auto logons = variable("DISPLAY") ? std::jthread() : start_thread("сеансы", follow_logons);
    Manager manager(loop);
    const auto keep_doing = [&](std::function<Task<>()> work) {
        spawn(loop, "service manager", persist("service manager", std::move(work)));
    };
    for (auto* server : {&*for_all, &*for_us}) keep_doing([&manager, server] { return manager.accept(*server); });
    keep_doing([&manager] { return manager.show_life(); });
    keep_doing([&manager] { return manager.keep_all(); });

    asio::signal_set ends(loop, SIGTERM, SIGINT);
    ends.async_wait([&](auto, int) {
        spawn(loop, "service manager", [](Loop& loop, Manager& manager) -> Task<> {
            co_await manager.stop_all();
            loop.stop();
        }(loop, manager));
    });
    loop.run();
}
