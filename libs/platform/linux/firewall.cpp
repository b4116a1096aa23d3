#include "platform/firewall.h"

#include "platform/errors.h"
#include "platform/registry.h"

namespace qz::platform {

Result<> allow_incoming(std::string_view rule, const Path& program) {
    if (read_registry("Firewall", rule)) return {};
    return write_registry("Firewall", rule, "in UDP localsubnet " + program.string());
}

Result<> forget_incoming() {
    const auto removed = remove_registry_key("Firewall");
    return removed || removed.error().code == missing ? Result<>() : removed;
}

}  // namespace qz::platform
