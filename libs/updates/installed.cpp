#include "updates/installed.h"

#include <utility>

#include "base/product.h"
#include "base/version.h"
#include "lifecycle/registration.h"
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

}  // namespace

bool Installed::covers(std::string_view release) const {
    return kind >= program && parse_version(version) && parse_version(release) && !is_newer(release, version);
}

bool Installed::older_than(std::string_view release) const {
    return kind == unreadable ? parse_version(release).has_value() : kind >= program && is_newer(release, version);
}

Installed installed(std::uint8_t component, const platform::Path& folder) {
    if (const auto file = program_file(component, folder); is_there(file)) {
        auto version = platform::program_version(file);
        return version ? Installed{Installed::program, std::move(*version)} : Installed{Installed::unreadable};
    }
    using Service = lifecycle::ServiceState;
    auto service = lifecycle::service_state();
    if (service.kind == Service::not_registered) return {Installed::absent};
    if (service.kind != Service::current) return {Installed::unreadable};
    return {Installed::service_only, std::move(service.version)};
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
