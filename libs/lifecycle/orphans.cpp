#include "lifecycle/orphans.h"

#include <fmt/ranges.h>

#include "base/product.h"
#include "lifecycle/registration.h"
#include "platform/errors.h"
#include "platform/places.h"

namespace qz::lifecycle {
namespace {

namespace fs = std::filesystem;

// Whether anything has this path, also a link that leads nowhere.
Result<bool> is_there(const Path& path) {
    std::error_code error;
    const auto type = fs::symlink_status(path, error).type();
    if (type == fs::file_type::none) return fail(error.message());
    return type != fs::file_type::not_found;
}

Result<> check_folder(const Path& install_dir) {
    const auto image = is_there(install_dir / platform::program_file_name(product::service.name()));
    if (!image) return fail("образ службы не проверен: " + image.error().text);
    if (*image) return fail("установленный образ службы на месте; сиротское снятие не применяется");
    std::error_code ignored;
    const auto folder = fs::symlink_status(install_dir, ignored);
    if (fs::exists(folder) && !fs::is_directory(folder))
        return fail("каталог установки не является обычным каталогом; сиротское снятие запрещено");
    return {};
}

// False when there is no such registration.
Result<bool> is_orphan(std::string_view name, const Path& install_dir) {
    const auto config = platform::service_config(name);
    if (!config && is_gone(config.error())) return false;
    if (!config) return fail(fmt::format("регистрация {} не проверена: {}", name, config.error().text));
    const auto status = platform::service_status(name);
    if (!status) return fail(fmt::format("{}: статус не проверен: {}", name, status.error().text));
    if (!is_stopped(*status))
        return fail(fmt::format("{}: служба не подтверждена остановленной; сиротское снятие запрещено", name));
    const auto image = classify_registration(*config, install_dir);
    if (!image) return fail(fmt::format("{}: {}", name, image.error().text));
    const auto present = is_there(*image);
    if (!present) return fail(fmt::format("{}: образ {} не проверен: {}", name, image->native(), present.error().text));
    if (*present) return fail(fmt::format("{}: образ {} на месте — регистрация не сиротская", name, image->native()));
    return true;
}

// Empty: it is removed.
std::string remove_orphan(const std::string& name) {
    const auto status = platform::service_status(name);
    if (!status && is_gone(status.error())) return {};
    if (!status) return fmt::format("{}: статус перед снятием не проверен: {}", name, status.error().text);
    if (!is_stopped(*status)) return name + ": служба запущена в окне снятия; регистрация сохранена";
    const auto removed = platform::remove_service(name);
    if (removed || is_gone(removed.error())) return {};
    return fmt::format("DeleteService {}: {}", name, removed.error().text);
}

}  // namespace

Result<std::vector<std::string>> find_orphans(const Path& install_dir) {
    if (auto checked = check_folder(install_dir); !checked) return fail(checked.error());
    std::vector<std::string> orphans;
    for (const auto name : product::service_names) {
        const auto found = is_orphan(name, install_dir);
        if (!found) return fail(found.error());
        if (*found) orphans.emplace_back(name);
    }
    return orphans;
}

Result<> remove_orphans(std::span<const std::string> names) {
    std::vector<std::string> failures;
    for (const auto& name : names)
        if (auto failure = remove_orphan(name); !failure.empty()) failures.push_back(std::move(failure));
    if (!failures.empty())
        return fail(
            fmt::format("регистрации не сняты; запись Uninstall сохранена для повтора: {}", fmt::join(failures, "; ")));
    return confirm_unregistered();
}

}  // namespace qz::lifecycle
