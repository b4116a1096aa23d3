#include "lifecycle/install/initial_window.h"

#include <fmt/format.h>

#include "base/product.h"
#include "base/text.h"
#include "lifecycle/install/window_plan.h"

namespace qz::install {
namespace {

struct Ticket {
    std::uint32_t process;
    std::uint64_t started;
    std::string_view nonce;
};

std::optional<Ticket> read_ticket(std::string_view text) {
    const auto first = text.find('-'), second = text.find('-', first + 1);
    if (first == text.npos || second == text.npos) return std::nullopt;
    const auto process = to_number<std::uint32_t>(text.substr(0, first));
    const auto started = to_number<std::uint64_t>(text.substr(first + 1, second - first - 1));
    const auto nonce = text.substr(second + 1);
    if (!process || !*process || !started || !*started || nonce.size() != 32 ||
        nonce.find_first_not_of("0123456789abcdef") != nonce.npos || nonce.find_first_not_of('0') == nonce.npos)
        return std::nullopt;
    return Ticket{*process, *started, nonce};
}

Result<records::WindowTarget> target_of(const platform::Process& window) {
    const auto user = window.user();
    if (!user) return fail(fmt::format("токен процесса initial: {}", user.error().text));
    const auto who = identity_of(*user);
    if (!who) return fail(who.error());
    return records::window_target(product::client.name(), *who);
}

}  // namespace

Result<> InitialWindow::confirm() const {
    const auto now = target_of(process);
    if (now && *now == target && !process.ended()) return {};
    return fail("initial окно завершилось или сменило происхождение до Prepared");
}

Result<InitialWindow> find_initial_window(Loop& loop, std::string_view text) {
    const auto ticket = read_ticket(text);
    if (!ticket) return fail("неверный адрес initial relaunch");
    auto process = platform::Process::hold(ticket->process);
    if (!process) return fail(fmt::format("процесс initial relaunch: {}", process.error().text));
    const auto started = process->started();
    if (!started) return fail(fmt::format("время создания процесса initial: {}", started.error().text));
    if (std::uint64_t(started->count()) != ticket->started)
        return fail("initial relaunch относится к завершённому или другому процессу");
    auto pipe = platform::connect_pipe(
        loop, fmt::format("QZandrel-initial-relaunch-{}-{}-{}", ticket->process, ticket->started, ticket->nonce),
        *process);
    if (!pipe) return fail(fmt::format("подключение к каналу initial relaunch: {}", pipe.error().text));
    if (!process->runs("/proc/self/exe")) return fail("initial peer не является вызывающим EXE окна");
    auto target = target_of(*process);
    if (!target) return fail(target.error());
    return InitialWindow{std::move(*process), std::move(*pipe), std::move(*target)};
}

}  // namespace qz::install
