// Who this process acts as, in the account names (SIDs) that access rules and stored settings use.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace qz::platform {

using Sid = std::string;
inline constexpr std::string_view local_system = "S-1-5-18";
inline constexpr std::string_view administrators = "S-1-5-32-544";
inline constexpr std::string_view all_users = "S-1-5-32-545";
inline constexpr std::string_view creator_owner = "S-1-3-0";  // in a folder: whoever creates the entry

// The service itself, started by this PC's service manager; not just any process with all rights.
bool is_local_system();
// For tests: the answer from now on.
void pretend_local_system(bool answer);

// Has all rights on this PC, as the system account or as a person.
bool is_administrator();

std::uint32_t own_user();  // by the system's own number
Sid own_sid();
// A user by the system's own number. Root is the administrators.
Sid sid_of_user(std::uint32_t user);
// Can do all that this process does without asking it: its own user, and root.
bool is_our_equal(std::uint32_t user);
// One of the system's own accounts, as printing has, and no person's.
bool is_system_account(std::uint32_t user);

// The rights of this process, as one line for the log.
std::string token_facts();

}  // namespace qz::platform
