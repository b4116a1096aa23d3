#include "lifecycle/registration.h"

#include <fmt/format.h>
#include <strings.h>

#include <algorithm>
#include <thread>

#include "base/product.h"
#include "base/text.h"
#include "platform/errors.h"
#include "platform/places.h"
#include "platform/program_version.h"

namespace qz::lifecycle {
namespace {

constexpr auto confirm_limit = 15s;
constexpr auto confirm_pause = 100ms;

}  // namespace

bool service_image_name(std::string_view file_name) {
    return std::ranges::any_of(product::service.names, [&](auto program) {
        const auto name = platform::program_file_name(program);
        return file_name == name || (file_name.starts_with(".qz-pending-delete-") && file_name.ends_with("-" + name));
    });
}

bool ours_path(const Path& image, const Path& install_dir) {
    const auto is_image = [&](auto program) { return image == install_dir / platform::program_file_name(program); };
    return std::ranges::any_of(product::service.names, is_image);
}

Path service_binary_path(std::string_view command) {
    command = trim(command);
    const bool in_quotes = command.starts_with('"');
    if (in_quotes) command.remove_prefix(1);
    return command.substr(0, command.find(in_quotes ? '"' : ' '));
}

std::optional<Path> exact_quoted_image(std::string_view command) {
    if (command.size() < 3 || !command.starts_with('"') || command.find('"', 1) != command.size() - 1)
        return std::nullopt;
    return command.substr(1, command.size() - 2);
}

Result<Path> classify_registration(const platform::ServiceConfig& registration, const Path& install_dir) {
    const auto image = service_binary_path(registration.command);
    if (!ours_path(image, install_dir)) return fail("служба работает не из целевого установленного образа");
    if (registration.type != platform::own_process_service)
        return fail("тип регистрации не OWN_PROCESS; восстановление запрещено");
    if (strcasecmp(registration.account.c_str(), "LocalSystem") != 0)
        return fail("регистрация не LocalSystem; восстановление запрещено");
    if (exact_quoted_image(registration.command) != image)
        return fail("путь регистрации не является точным quoted путём; восстановление запрещено");
    return image;
}

ServiceState service_state() {
    for (const auto name : product::service_names) {
        const auto config = platform::service_config(name);
        if (!config && config.error().code == platform::service_missing) continue;
        if (!config) return {ServiceState::unknown};
        const auto image = service_binary_path(config->command);
        if (image.filename() != product::service.name() && service_image_name(image.filename().native()))
            return {ServiceState::older_program};
        auto version = platform::program_version(image);
        if (!version) return {ServiceState::unknown};
        return {ServiceState::current, std::move(*version)};
    }
    return {ServiceState::not_registered};
}

bool service_installed() {
    if (platform::variable("QZ_CLIENT_DIR")) return true;
    const auto config = platform::service_config(product::service_names.front());
    if (!config) return config.error().code != platform::service_missing;
    const auto program = service_binary_path(config->command).filename();
    return program == platform::program_file_name(product::service.name()) || !service_image_name(program.native());
}

Result<std::optional<Path>> registered_program() {
    for (const auto name : product::service_names) {
        const auto config = platform::service_config(name);
        if (config) return service_binary_path(config->command);
        if (config.error().code == platform::service_doomed)
            return fail(fmt::format("регистрация службы {} недоступна: регистрация помечена на удаление", name));
        if (config.error().code != platform::service_missing)
            return fail(fmt::format("регистрация службы недоступна: {}", config.error().text));
    }
    return std::nullopt;
}

bool is_gone(const Error& error) {
    return error.code == platform::service_missing || error.code == platform::service_doomed;
}

bool is_stopped(const platform::ServiceStatus& status) {
    return status.state == platform::service_stopped && !status.process;
}

Result<> confirm_unregistered() {
    for (const auto name : product::service_names)
        for (const auto deadline = Clock::now() + confirm_limit;; std::this_thread::sleep_for(confirm_pause)) {
            const auto config = platform::service_config(name);
            if (!config && is_gone(config.error())) break;
            if (!config)
                return fail(fmt::format("регистрация {} после снятия не проверена: {}", name, config.error().text));
            if (Clock::now() >= deadline)
                return fail(fmt::format("регистрация {} не подтвердила снятие; запись Uninstall сохранена", name));
        }
    return {};
}

}  // namespace qz::lifecycle
