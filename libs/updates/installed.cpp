#include "updates/installed.h"

#include <utility>

#include "base/product.h"
#include "base/version.h"
#include "lifecycle/registration.h"
#include "platform/errors.h"
#include "platform/program_version.h"

namespace qz::updates {

namespace {

platform::Path program_file(std::uint8_t component, const platform::Path& folder) {
    return folder / platform::program_file_name(product::program_of(Role(component)).name());
}

bool is_there(const platform::Path& program) {
    std::error_code missing;
    return std::filesystem::is_regular_file(program, missing);
}

Installed with_version_of(const platform::Path& program, Installed::Kind kind) {
    auto version = platform::program_version(program);
    if (!version) return {Installed::unreadable};
    return {kind, std::move(*version)};
}

}  // namespace

bool Installed::covers(std::string_view release) const {
    return kind >= program && parse_version(version) && parse_version(release) && !is_newer(release, version);
}

bool Installed::older_than(std::string_view release) const {
    return kind == unreadable ? parse_version(release).has_value() : kind >= program && is_newer(release, version);
}

Installed installed(std::uint8_t component, const platform::Path& folder) {
    if (const auto file = program_file(component, folder); is_there(file))
        return with_version_of(file, Installed::program);
    for (const auto name : product::service_names) {
        const auto service = platform::service_config(name);
        if (service) return with_version_of(lifecycle::service_binary_path(service->command), Installed::service_only);
        if (service.error().code != platform::service_missing) return {Installed::unreadable};
    }
    return {Installed::absent};
}

std::string text_of(const Installed& installed, std::uint8_t component) {
    switch (installed.kind) {
        case Installed::absent:
            return std::string(product::program_of(Role(component)).version);
        case Installed::unreadable:
            return "старее 0.36a1";
        case Installed::program:
            return installed.version;
        case Installed::service_only:
            return installed.version + " (только служба)";
    }
    std::unreachable();
}

event::UpdateNotice no_offer(std::uint8_t component, const Installed& installed) {
    return {.component = component, .installed = text_of(installed, component)};
}

std::vector<std::uint8_t> renewed_components(const platform::Path& folder) {
    std::vector<std::uint8_t> found;
    for (const std::uint8_t component : {1, 2})
        if (is_there(program_file(component, folder))) found.push_back(component);
    if (found.empty()) found.push_back(1);
    return found;
}

}  // namespace qz::updates
