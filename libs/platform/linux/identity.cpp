#include "platform/identity.h"

#include <fmt/format.h>
#include <unistd.h>

#include <atomic>

#include "platform/places.h"

namespace qz::platform {
namespace {

std::atomic<bool>& system_account() {
    static std::atomic<bool> answer = variable("QZ_SERVICE_CONTROL").has_value();
    return answer;
}

}  // namespace

bool is_local_system() { return system_account(); }
void pretend_local_system(bool answer) { system_account() = answer; }

bool is_administrator() { return is_local_system() || geteuid() == 0; }

std::uint32_t own_user() { return geteuid(); }
Sid own_sid() { return is_local_system() ? Sid(local_system) : sid_of_user(geteuid()); }
Sid sid_of_user(std::uint32_t user) { return user ? fmt::format("S-1-22-1-{}", user) : Sid(administrators); }

bool is_our_equal(std::uint32_t user) { return user == 0 || user == own_user(); }
bool is_system_account(std::uint32_t user) { return user < 1000; }

std::string token_facts() {
    const bool all = is_administrator();
    return fmt::format("token: elevated={}, BA={}, SeDebug={}, IL={}", int(all), all ? "enabled" : "absent",
                       all ? "enabled" : "absent",
                       is_local_system() ? "0x4000"
                       : all             ? "0x3000"
                                         : "0x2000");
}

}  // namespace qz::platform
