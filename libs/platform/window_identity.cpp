#include "platform/window_identity.h"

namespace qz::platform {

Result<WindowIdentity> window_identity(std::uint32_t user) {
    const auto session = session_of_user(user);
    if (!session) return fail("пользователь не вошёл в систему");
    return window_identity(*session);
}

Result<WindowIdentity> window_identity(const Session& session) {
    if (!session.user) return fail("в сеансе никто не вошёл");
    const auto boot = boot_id();
    if (!boot) return fail(boot.error());
    return WindowIdentity{session.id, sid_of_user(*session.user), session.logon, *boot};
}

}  // namespace qz::platform
