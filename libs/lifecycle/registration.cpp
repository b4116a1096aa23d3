#include "lifecycle/registration.h"

#include <strings.h>

#include <algorithm>

#include "base/product.h"
#include "base/text.h"
#include "platform/places.h"
#include "records/trusted_files.h"

namespace qz::lifecycle {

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

bool launch_path(std::string_view command, const Path& image) {
    return exact_quoted_image(command) == setup::install_dir() / image.filename();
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

}  // namespace qz::lifecycle
