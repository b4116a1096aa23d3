// The access password and second-factor code with which this PC lets a specialist in by itself, and the brake on
// guessing them from the local network.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "platform/files.h"

namespace qz {

// Both cost 19 MiB and some 30 ms: run them on the pool.
Result<std::string> hash_access_password(std::string_view password);
// False without a stored hash, and for more than 256 characters.
bool access_password_matches(std::string_view password, const std::optional<std::string>& stored);

// Counts the changes of the access password, so that the server notices them.
std::uint64_t password_epoch(const platform::Path& state_dir);
void bump_password_epoch(const platform::Path& state_dir);

// Wrong attempts of one device of the local network. From the third on it has to wait, after the fifth for ten minutes.
// Then, or ten minutes after the last one, they are forgotten.
struct LanAccessGuard {
    std::uint32_t failures = 0;
    Instant next_attempt{}, last_failure{};
    bool shared = false;  // by all devices for which there was no other left: it delays, and never locks
};
// Whether an attempt may be judged now. Ask it first: old failures are forgotten here.
bool lan_guard_allowed(LanAccessGuard& guard);
// Records a judged attempt; `final` when no second factor is owed. True: refuse this seat for good.
bool lan_attempt_result(LanAccessGuard& guard, bool correct, bool final);

// The guards of all devices by their keys, until the service ends.
class LanAccessBook {
public:
    // A known device always has one of its own. Strangers come to share one when too many have failed lately.
    std::shared_ptr<LanAccessGuard> peer(const ByteArray<32>& device_key, bool known = false);
    void reset() { *this = {}; }

private:
    std::map<ByteArray<32>, std::shared_ptr<LanAccessGuard>> guards_;
    std::shared_ptr<LanAccessGuard> shared_ = std::make_shared<LanAccessGuard>(LanAccessGuard{.shared = true});
};

}  // namespace qz
