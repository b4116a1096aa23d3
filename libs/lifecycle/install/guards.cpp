#include "lifecycle/install/guards.h"

#include <fmt/format.h>
#include <unistd.h>

#include "base/product.h"
#include "base/version.h"
#include "diag/log.h"
#include "lifecycle/installation_gate.h"
#include "platform/program_version.h"
#include "records/trusted_files.h"

namespace qz::install {
namespace {

using Facts = records::InstallJournal::Facts;

struct Part {
    std::string_view program, name, newer;  // in the texts
};
constexpr Part service{product::service.name(), "службы", "установлена более новая служба"},
    window{product::client.name(), "окна", "установлено более новое окно"};

// The version of the client's window as the last installation left it; it may have been the specialist's program's.
std::optional<std::string> committed_window(const Facts& facts) {
    if (!facts.window_role || *facts.window_role == "client") return facts.window_version;
    return facts.opposite_window ? facts.opposite_window->version : std::nullopt;
}

Result<> refuse_downgrade(const platform::Path& install_dir, const Part& part,
                          const std::optional<std::string>& committed) {
    const auto program = install_dir / part.program;
    const auto version = platform::program_version(program);
    if (version && is_newer(*version, product::version))
        return fail(fmt::format("{} {}; восстановление сборкой {} запрещено. Скачайте актуальное приложение Q-Zandrel",
                                part.newer, *version, product::version));
    if (committed && is_newer(*committed, product::version))
        return fail(
            fmt::format("подтверждённая запись установки хранит {} версии {}; восстановление более старой сборкой {} "
                        "запрещено. Скачайте актуальное приложение Q-Zandrel",
                        part.name, *committed, product::version));
    // A damaged program can neither run nor remove itself, so it must not forbid its repair.
    std::error_code ignored;
    if (!version && !committed && exists(symlink_status(program, ignored)))
        return fail(
            fmt::format("версия установленного образа {} не доказана (файл есть, VERSIONINFO отсутствует или не "
                        "читается); автоматическое восстановление сборкой {} запрещено, комплект не изменён. Выполните "
                        "штатное удаление и установите актуальную версию",
                        part.name, product::version));
    return {};
}

}  // namespace

void move_squatters_aside(const platform::Path& install_dir, const platform::Handle& folder) {
    std::vector<std::string> names{lifecycle::install_lock_name};
    for (const auto& program : product::programs) names.insert(names.end(), program.names.begin(), program.names.end());
    for (const auto& name : names) {
        const auto found = platform::info_of(folder, name);
        if (!found || (found->kind == platform::FileKind::file && setup::acl::retain_policy(install_dir / name, {})))
            continue;
        const auto aside = fmt::format("{}.untrusted-{}-{}", name, getpid(), wall_now().time_since_epoch().count());
        if (const auto moved = platform::rename_in(folder, name, aside, false); !moved)
            diag("{}: не файл установки, но не перенесён: {}", (install_dir / name).native(), moved.error().text);
        else
            diag("{}: не файл установки, перенесён в {}", (install_dir / name).native(), aside);
    }
}

Result<> refuse_downgrade(const platform::Path& install_dir, const std::optional<Facts>& committed) {
    if (auto fit = refuse_downgrade(install_dir, service,
                                    committed ? std::optional(committed->service_version) : std::nullopt);
        !fit)
        return fit;
    return refuse_downgrade(install_dir, window, committed ? committed_window(*committed) : std::nullopt);
}

}  // namespace qz::install
