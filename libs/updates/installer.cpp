#include "updates/installer.h"

#include <errno.h>
#include <fmt/format.h>

#include "diag/log.h"
#include "lifecycle/staged_names.h"
#include "platform/errors.h"
#include "platform/random.h"
#include "records/trusted_files.h"
#include "state/staging.h"

namespace qz::updates {

namespace {

constexpr auto start_limit = 1700ms, start_pause = 100ms;
constexpr auto installer_limit = 20min;
constexpr auto killed_limit = 3s, last_limit = 15s;  // for a killed process to go

std::unexpected<Error> not_started(std::string_view what, const Error& why) {
    return fail(
        fmt::format("Не удалось запустить обновление Q-Zandrel. Установка не началась. Передайте диагностические "
                    "сведения поддержке. Диагностика: {}: {}",
                    what, why.text),
        why.code);
}

// The installer writes itself once more, what it carries, and copies of all that it replaces: better none of it than
// half.
Result<> check_room(const platform::Handle& folder, std::uint64_t package) {
    auto needed = 3 * package;
    const auto names = platform::names_in(folder);
    for (const auto& name : names.value_or(std::vector<std::string>()))
        if (const auto found = platform::info_of(folder, name)) needed += found->size;
    const auto trial = platform::create_nameless_file(folder);
    const auto room = trial ? platform::reserve(*trial, needed) : Result<>();
    if (!room && room.error().code == platform::code_of(ENOSPC))
        return fail(fmt::format("Для обновления не хватает места на диске: нужно {} МБ", (needed >> 20) + 1),
                    room.error().code);
    return {};
}

Task<bool> ends(const platform::Process& process, Clock::duration limit, Clock::duration period) {
    for (const auto end = Clock::now() + limit; !process.ended(); co_await pause_for(period))
        if (Clock::now() >= end) co_return false;
    co_return true;
}

Task<std::string> outcome(Installer& installer) {
    const int code = installer.process.exit_code().value_or(0);
    auto text = fmt::format("Установщик завершился до остановки службы ({}). Обновление не применено", code);
    if (const auto reason = code ? co_await installer.reason() : ""; !reason.empty())
        text += fmt::format("\nПричина установщика: {}", reason);
    co_return text;
}

}  // namespace

Result<platform::Path> make_installer(const platform::Path& state_dir, const ReadyUpdate& update,
                                      const Installed& present) {
    if (!present.older_than(update.manifest.version))
        return unproven("Установленный компонент не найден; применение обновления остановлено");
    const auto lease = setup::update_staging::prepare(state_dir, false);
    if (!lease) return unproven(lease.error().text);
    const auto package = platform::open_file(lease->staging, platform::Path(update.path).filename());
    if (!package) return unproven(package.error().text);

    const auto folder = setup::install_dir();
    constexpr std::string_view no_room = "install dir недоступен для установщика";
    const auto held = setup::hold_install_directory(folder);
    if (!held) return not_started(no_room, held.error());
    if (auto room = check_room(*held, update.manifest.size); !room) return fail(room.error());
    const auto nonce = platform::random_bytes<16>();
    if (!nonce) return not_started(no_room, nonce.error());
    const auto name = lifecycle::staged_name(*nonce);
    const auto program = platform::create_file(*held, name, setup::acl::file_access(false));
    if (!program) return not_started(no_room, program.error());

    Result<> written;
    auto proven = prove(*package, update.manifest,
                        [&](ByteView piece) { return written = platform::write_file(*program, piece); });
    if (written) written = platform::flush(*program);
    if (written) written = platform::make_runnable(*program);
    if (proven && written) return folder / name;
    if (const auto removed = platform::remove_in(*held, name); !removed)
        diag("частичный staged-образ не удалён {}: {}", name, removed.error().text);
    return written ? unproven(proven.error().text) : not_started(no_room, written.error());
}

Task<Result<Installer>> start_installer(const platform::Path& program, const std::string& target,
                                        std::uint64_t attempt) {
    auto& loop = static_cast<Loop&>((co_await asio::this_coro::executor).context());
    auto report = lifecycle::InstallReport::open(loop);
    if (!report) co_return not_started("канал установщика", report.error());
    platform::Launch launch{.program = program,
                            .arguments = {report->argument(), "--install-service", "--quiet"},
                            .environment = platform::own_environment(),
                            .folder = program.parent_path(),
                            .outlives_service = true};
    if (!target.empty()) launch.arguments.push_back("--initial-target=" + target);
    // A process that is being started elsewhere may still hold the file that was just written.
    for (const auto limit = Clock::now() + start_limit;; co_await pause_for(start_pause)) {
        auto process = platform::start(launch);
        if (process) {
            const auto id = process->id();
            auto said = std::make_shared<lifecycle::InstallReport>(std::move(*report));
            co_return Installer{std::move(*process), attempt, [said, id] { return said->read(id); }};
        }
        if (process.error().code != platform::in_use || Clock::now() >= limit)
            co_return not_started("обновление не запущено", process.error());
    }
}

Task<> watch_installer(lifecycle::InstallationGate& gate, Installer installer, std::function<void(std::string)> tell) {
    const auto& process = installer.process;
    gate.let_in(installer.attempt, process.id());
    bool ended = co_await ends(process, installer_limit, 250ms);
    if (ended) {
        tell(co_await outcome(installer));
    } else if (const auto killed = process.kill(); !killed) {
        tell(fmt::format("принудительное завершение установщика: {}", killed.error().text));
    } else {
        ended = co_await ends(process, killed_limit, 100ms);
        tell(ended ? "установщик не завершился за отведённое время; процесс завершён службой"
                   : "установщик не завершился за отведённое время; принудительное завершение отправлено, но "
                     "выход не подтверждён — повторите обновление");
    }
    if (!ended) {
        if (const auto killed = process.kill(); !killed)
            diag("добивание неподтверждённого установщика: {}", killed.error().text);
        ended = co_await ends(process, last_limit, 100ms);
    }
    if (!ended)
        co_return diag(
            "выход установщика не подтверждён даже после принудительного завершения: процесс не наблюдаем — проверьте "
            "диспетчер задач; поколение барьера остаётся закрытым до доказательства смерти");
    gate.finish_auto(installer.attempt);
    if (gate.sealed())
        diag(
            "установщик завершён, барьер запечатан: служба будет перезапущена обновлением; не закрывайте компьютер до "
            "перезапуска");
}

}  // namespace qz::updates
