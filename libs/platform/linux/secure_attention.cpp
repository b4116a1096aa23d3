#include "platform/secure_attention.h"

#include "platform/places.h"
#include "platform/registry.h"

namespace qz::platform {

bool has_secure_attention() { return variable("QZ_SECURE_ATTENTION") != "0"; }

Result<> raise_secure_attention() {
    auto asked = read_registry("SecureAttention", "Asked");
    auto* before = asked ? std::get_if<std::uint32_t>(&*asked) : nullptr;
    return write_registry("SecureAttention", "Asked", before ? *before + 1 : 1u);
}

}  // namespace qz::platform
