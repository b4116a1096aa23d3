#include "desktop/shell/one_window.h"

#include <fmt/format.h>

#include <boost/asio/signal_set.hpp>
#include <csignal>

#include "channel/endpoint.h"
#include "diag/log.h"
#include "diag/tasks.h"
#include "platform/errors.h"
#include "platform/locks.h"
#include "platform/pipes.h"
#include "platform/sessions.h"

namespace qz::desktop {
namespace {

constexpr std::chrono::milliseconds patience = 5s, pause_between = 100ms;

// Somebody may be signed in twice.
std::string pipe_of_window() {
    return fmt::format("Q-Zandrel-Client-Window{}-{}", instance_suffix(), platform::own_session());
}

Task<> serve(Loop& loop, std::function<void()> show) {
    auto server = platform::PipeServer::open(loop, pipe_of_window(), platform::PipeUsers::administrators);
    if (!server) {
        diag("Повторный запуск не покажет это окно: {}", server.error().text);
        co_return;
    }
    while (const auto started = co_await server->accept()) show();
}

Task<> wait_for_end(Loop& loop, std::function<void()> end) {
    asio::signal_set signals(loop, SIGTERM, SIGINT, SIGHUP);
    co_await signals.async_wait(as_value);
    end();
}

Task<> ask(Loop& loop) {
    while (!platform::connect_pipe(loop, pipe_of_window())) co_await pause_for(pause_between);
}

}  // namespace

bool is_first_start() {
    static const auto name = platform::take_name("Q-Zandrel-Client-Window" + instance_suffix());
    return name || name.error().code != platform::already_there;
}

void show_first_window() {
    Loop loop;
    spawn(loop, "показ окна", ask(loop));
    loop.run_for(patience);
}

OutsideCalls::OutsideCalls(std::function<void()> show, std::function<void()> end) {
    spawn(loop_, "повторные запуски", serve(loop_, std::move(show)));
    spawn(loop_, "сигналы", wait_for_end(loop_, std::move(end)));
    thread_ = start_thread("вызовы извне", [this] { loop_.run(); });
}

OutsideCalls::~OutsideCalls() { loop_.stop(); }

}  // namespace qz::desktop
