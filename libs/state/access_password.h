// The access password and second-factor code with which this PC lets a specialist in by itself, and the brake on
// guessing them.
#pragma once
#include <cstdint>
#include <deque>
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

// Wrong attempts of one device. From the third on it has to wait, after the fifth for ten minutes.
// Then, or ten minutes after the last one, they are forgotten.
struct PasswordGuard {
    std::uint32_t failures = 0;
    Instant next_attempt{}, last_failure{};
};
// Whether an attempt may be judged now. Ask it first: old failures are forgotten here.
bool may_try(PasswordGuard& guard);
// Records a judged attempt; `final` when no second factor is owed. True: refuse this seat for good.
bool note_attempt(PasswordGuard& guard, bool correct, bool final);

inline constexpr std::string_view locked_out = "Вход ограничен из-за неверных или слишком частых попыток пароля";

// The guards of all devices, by their keys or numbers, until the service ends.
class PasswordGuards {
public:
    // When too many strangers have failed lately, those that come anew are held back by the brake alone.
    std::shared_ptr<PasswordGuard> peer(ByteView device, bool known = false);
    // From now on the same one for a number and the known device behind it.
    std::shared_ptr<PasswordGuard> unite(ByteView number, ByteView device);
    void reset() { guards_.clear(); }

private:
    std::map<Bytes, std::shared_ptr<PasswordGuard>> guards_;
};

// Slows all strangers' attempts down once many have failed lately: new devices are easily had.
class SharedBrake {
public:
    Clock::duration pause();  // before the next attempt
    void note_failure();

private:
    std::deque<Instant> failures_;
};

}  // namespace qz
