// The sign-in to an organisation's account, kept sealed so that the service can repeat it by itself.
#pragma once
#include <optional>
#include <string>

#include "base/result.h"
#include "base/secret.h"
#include "platform/files.h"

namespace qz::org_creds {

struct Credentials {
    std::string login;
    SecretText password;
    std::optional<std::uint32_t> user = {};  // whose they are; earlier versions did not keep it
};

// Nothing when there are none that this service can open.
std::optional<Credentials> load(const platform::Path& state_dir);
// Keeps what was kept before when these cannot be kept, and logs why.
void save(const platform::Path& state_dir, const Credentials& credentials);
Result<> clear(const platform::Path& state_dir);

}  // namespace qz::org_creds
