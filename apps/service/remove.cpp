#include "remove.h"

#include <fmt/ranges.h>

#include "base/product.h"
#include "lifecycle/installation_gate.h"
#include "lifecycle/orphans.h"
#include "platform/errors.h"
#include "platform/registry.h"
#include "records/trusted_files.h"

namespace q_service {
namespace {

using namespace qz;
using platform::Path;

constexpr std::string_view run_key = "Software\\Microsoft\\Windows\\CurrentVersion\\Run";
constexpr std::string_view uninstall_key = "Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\Q-Zandrel";

Result<Path> real_path(const Path& path) {
    std::error_code error;
    auto real = std::filesystem::canonical(path, error);
    if (error) return fail(fmt::format("{}: канонический путь: {}", path.native(), error.message()));
    return real;
}

}  // namespace

Result<Installation> hold_installation(const Path& program) {
    Installation installation{.folder = setup::install_dir()};
    auto folder = setup::hold_install_directory(installation.folder);
    if (!folder) return fail(folder.error());
    installation.held_folder = std::move(*folder);
    auto lock = lifecycle::take_install_lock(installation.folder);
    if (!lock) return fail(lock.error());
    installation.lock = std::move(*lock);

    auto running = real_path(program);
    if (!running) return fail(running.error());
    const auto installed = real_path(installation.folder / platform::program_file_name(product::service.name()));
    if (!installed) return fail(installed.error());
    if (*running != *installed)
        return fail("удаление разрешено только штатной службой из машинного каталога Q-Zandrel");
    installation.image = std::move(*running);

    for (const auto& each : product::programs)
        for (const auto name : each.names)
            if (auto checked = setup::read_install_artifact(installation.folder / platform::program_file_name(name));
                !checked)
                return fail(checked.error());
    return installation;
}

Result<> delete_tray_run() {
    const auto removed = platform::remove_registry_value(run_key, "Q-Zandrel Client");
    if (!removed && removed.error().code != platform::missing) return fail("окно не снято со входа");
    return {};
}

Result<> uninstall_outcome(const std::vector<std::string>& warnings) {
    if (!warnings.empty()) return fail(fmt::format("{}", fmt::join(warnings, "; ")));
    const auto removed = platform::remove_registry_key(uninstall_key);
    if (!removed && removed.error().code != platform::missing)
        return fail(
            fmt::format("запись Uninstall не снята (код {}); удалите её вручную в «Установке и удалении программ»",
                        removed.error().code));
    return {};
}

Result<> remove_product() {
    if (const auto installation = hold_installation(platform::own_image()); !installation)
        if (const auto orphans = lifecycle::find_orphans(setup::install_dir()); !orphans)
            return fail(installation.error().text + "; " + orphans.error().text);
    return fail("Снятие службы в этой сборке недоступно. Служба и файлы не изменены");
}

}  // namespace q_service
