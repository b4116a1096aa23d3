// Who sits at the screen of the PC that QZ_PLATFORM_ROOT stands for.
#pragma once
#include <unistd.h>

#include "platform/sessions.h"
#include "support/scratch.h"

namespace qz::test {

inline void sit_down(std::uint32_t user = geteuid()) {
    const platform::Session session{.user = user, .environment = {}};
    if (!platform::set_sessions({&session, 1})) std::abort();
}
inline void leave_the_screen() {
    if (!platform::set_sessions({})) std::abort();
}

// A PC with whoever runs the test at its screen.
struct PersonHere {
    ScratchDir pc;
    ScratchVariable root{"QZ_PLATFORM_ROOT", pc.path()};
    PersonHere() { sit_down(); }
};

}  // namespace qz::test
