#include "desktop/shell/raised_installer.h"

#include <fmt/format.h>
#include <unistd.h>

#include "base/product.h"
#include "base/text.h"
#include "diag/log.h"
#include "diag/tasks.h"
#include "lifecycle/registration.h"
#include "platform/random.h"
#include "records/trusted_files.h"

namespace qz::desktop {
namespace {

constexpr std::chrono::milliseconds patience = 15min, noted_every = 30s, period = 100ms;
constexpr int not_allowed = 126, not_started = 127;  // exit codes of pkexec
constexpr std::size_t longest_errors = 2000;

struct Ticket {
    platform::PipeServer pipe;
    std::string argument;
};
Result<Ticket> window_ticket(Loop& loop) {
    const auto self = platform::Process::hold(getpid());
    const auto started = self ? self->started() : fail(self.error());
    if (!started) return fail(started.error());
    const auto nonce = platform::random_bytes<16>();
    if (!nonce) return fail(nonce.error());
    const auto ticket = fmt::format("{}-{}-{}", getpid(), started->count(), to_hex(*nonce));
    auto pipe =
        platform::PipeServer::open(loop, "QZandrel-initial-relaunch-" + ticket, platform::PipeUsers::administrators);
    if (!pipe) return fail(pipe.error());
    return Ticket{std::move(*pipe), "--initial-relaunch=" + ticket};
}

std::string not_raised(std::string_view why) {
    return fmt::format("Не удалось запустить установщик (возможны отмена запроса пароля или отказ в правах): {}", why);
}

// The end says that it went well; this, that the PC has the service now.
Result<> check_registration() {
    const auto program = lifecycle::registered_program();
    if (!program) return fail(program.error());
    if (!*program) return fail("Служба Q-Service не появилась в диспетчере служб");
    const auto expected = setup::install_dir() / product::service.name();
    if (**program != expected)
        return fail(fmt::format("Служба зарегистрирована на чужой образ {}, ожидался {}", (*program)->native(),
                                expected.native()));
    return {};
}

}  // namespace

Result<RaisedInstaller::Started> RaisedInstaller::start(Loop& loop) {
    auto report = lifecycle::InstallReport::open(loop);
    if (!report) return fail(report.error());
    // A file takes what it writes also when this window ends before it.
    const auto folder = platform::hold_folder("/tmp");
    auto errors = folder ? platform::create_nameless_file(*folder) : fail(folder.error());
    if (!errors) return fail(errors.error());

    const auto program = platform::own_image();
    // The policy of the installed program goes by its first argument.
    std::vector<std::string> command{"pkexec", "--disable-internal-agent", program, "--install-service",
                                     report->argument()};
    std::optional<platform::PipeServer> window;
    if (geteuid() != 0) {  // root has no session in which a window could be opened again
        auto ticket = window_ticket(loop);
        if (!ticket) return fail(ticket.error());
        command.push_back(ticket->argument);
        window.emplace(std::move(ticket->pipe));
    }
    auto process = platform::start({.program = "/usr/bin/env",
                                    .arguments = std::move(command),
                                    .environment = platform::own_environment(),
                                    .output = errors->get()});
    if (!process) return fail(process.error());
    return Started{std::move(*report), std::move(window), std::move(*errors), std::move(*process)};
}

void RaisedInstaller::start() {
    if (!started_) {
        auto started = start(loop_);
        if (!started) {
            outcome_ = fail(not_raised(started.error().text));
            return;
        }
        started_.emplace(std::move(*started));
    }
    spawn(loop_, "установщик", follow());
}

std::optional<Result<>> RaisedInstaller::outcome() {
    loop_.restart();
    loop_.poll();
    return std::exchange(outcome_, std::nullopt);
}

Task<> RaisedInstaller::follow() {
    const auto begun = Clock::now();
    for (auto noted = noted_every; !started_->process.ended(); co_await pause_for(period)) {
        if (Clock::now() - begun < noted) continue;
        diag("установщик ещё работает, ожидание {} мс", noted.count());
        if (noted >= patience) {
            outcome_ =
                fail("Выход установщика не подтверждён: ожидание завершилось по таймауту, процесс может работать");
            co_return;
        }
        noted += noted_every;
    }
    outcome_ = co_await result();
    started_.reset();
}

Task<Result<>> RaisedInstaller::result() {
    const int code = started_->process.exit_code().value_or(0);
    if (code == 0) co_return check_registration();
    if (code == not_allowed || code == not_started) {
        const auto errors = platform::read_file(started_->errors, longest_errors, 0);
        auto text = not_raised(errors && is_utf8(as_text(*errors)) ? trim(as_text(*errors)) : "");
        // Where the desktop can't ask for a password, a terminal can.
        const auto command = fmt::format("sudo '{}' --install-service", platform::own_image().native());
        if (code == not_started) text += fmt::format("\nУстановить можно и в терминале: {}", command);
        co_return fail(std::move(text));
    }
    const auto digits = fmt::format("{:08X}", unsigned(code));
    const auto reason = co_await started_->report.read(started_->process.id());
    if (reason.empty())
        co_return fail(fmt::format("Установщик завершился с кодом {} (0x{}); причина внутри установщика неизвестна",
                                   code, digits));
    co_return fail(
        fmt::format("Установщик завершился с кодом {} (0x{})\nПричина установщика: {}", code, digits, reason));
}

}  // namespace qz::desktop
