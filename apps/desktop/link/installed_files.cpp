#include "desktop/link/installed_files.h"

#include "base/product.h"
#include "lifecycle/registration.h"
#include "platform/errors.h"
#include "records/trusted_files.h"

namespace qz::desktop {

std::optional<std::vector<InstalledFile>> installed_files() {
    std::vector<platform::Path> paths{platform::own_image()};
    for (const auto& program : {product::client, product::admin, product::service})
        paths.push_back(setup::install_dir() / platform::program_file_name(program.name()));
    if (!platform::variable("QZ_CLIENT_DIR")) {
        const auto service = lifecycle::registered_program();
        if (!service) return std::nullopt;
        if (*service) paths.push_back(**service);
    }
    std::vector<InstalledFile> files;
    for (const auto& path : paths) {
        const auto file = platform::open_plain_file(path);
        const auto info = file ? platform::info_of(*file) : fail(file.error());
        if (info)
            files.push_back({path, true, info->size, info->modified, info->identity});
        else if (info.error().code == platform::missing && !files.empty())
            files.push_back({.path = path});
        else
            return std::nullopt;
    }
    return files;
}

}  // namespace qz::desktop
