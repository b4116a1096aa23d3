#include "platform/firewall.h"

#include "platform/registry.h"

namespace qz::platform {

Result<> allow_incoming(std::string_view rule, const Path& program) {
    if (read_registry("Firewall", rule)) return {};
    return write_registry("Firewall", rule, "in UDP localsubnet " + program.string());
}

}  // namespace qz::platform
