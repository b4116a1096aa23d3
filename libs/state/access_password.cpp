#include "state/access_password.h"

#include <argon2.h>

#include "base/text.h"
#include "platform/random.h"
#include "records/state_files.h"

namespace qz {
namespace {

constexpr std::uint32_t passes = 2, memory_kib = 19456, lanes = 1;
constexpr std::size_t hash_size = 32, longest_password = 256;

constexpr std::size_t most_guards = 256;
constexpr std::uint32_t tolerated_failures = 4;
constexpr Clock::duration lock_time = 600s, forgotten_after = 600s;
constexpr std::size_t failures_let_pass = 20;
constexpr auto braked_pause = 3s;

}  // namespace

Result<std::string> hash_access_password(std::string_view password) {
    const auto salt = platform::random_bytes<16>();
    if (!salt) return fail(salt.error());
    std::string text(argon2_encodedlen(passes, memory_kib, lanes, salt->size(), hash_size, Argon2_id), '\0');
    const int status = argon2id_hash_encoded(passes, memory_kib, lanes, password.data(), password.size(), salt->data(),
                                             salt->size(), hash_size, text.data(), text.size());
    if (status != ARGON2_OK) return fail(argon2_error_message(status));
    text.resize(text.find('\0'));
    return text;
}

bool access_password_matches(std::string_view password, const std::optional<std::string>& stored) {
    if (!stored || longer_than(password, longest_password)) return false;
    const std::string hash(trim(*stored));
    const auto kind = hash.starts_with("$argon2id$") ? Argon2_id : hash.starts_with("$argon2i$") ? Argon2_i : Argon2_d;
    return argon2_verify(hash.c_str(), password.data(), password.size(), kind) == ARGON2_OK;
}

std::uint64_t password_epoch(const platform::Path& state_dir) {
    const auto content = platform::read_plain_file(state_dir / "access.epoch", 64);
    return content ? to_number<std::uint64_t>(as_text(*content)).value_or(0) : 0;
}

void bump_password_epoch(const platform::Path& state_dir) {
    const auto epoch = password_epoch(state_dir);
    secure_state::write(state_dir / "access.epoch", std::to_string(epoch + (epoch != UINT64_MAX)));
}

bool may_try(PasswordGuard& guard) {
    if (Clock::now() < guard.next_attempt) return false;
    if (guard.failures && elapsed(guard.last_failure) >= forgotten_after) guard = {};
    return true;
}

bool note_attempt(PasswordGuard& guard, bool correct, bool final) {
    if (correct && final) guard = {};
    if (!correct) {
        ++guard.failures;
        guard.last_failure = Clock::now();
        const auto delay = guard.failures > tolerated_failures ? lock_time
                           : guard.failures == 4               ? 2s
                           : guard.failures == 3               ? 1s
                                                               : Clock::duration::zero();
        guard.next_attempt = Clock::now() + delay;
    }
    return guard.failures > tolerated_failures;
}

std::shared_ptr<PasswordGuard> PasswordGuards::peer(ByteView device, bool known) {
    const Bytes key(device.begin(), device.end());
    if (const auto found = guards_.find(key); found != guards_.end()) return found->second;
    if (!known && guards_.size() >= most_guards) {
        std::erase_if(guards_, [](const auto& entry) { return may_try(*entry.second) && !entry.second->failures; });
        if (guards_.size() >= most_guards) return std::make_shared<PasswordGuard>();
    }
    return guards_[key] = std::make_shared<PasswordGuard>();
}

std::shared_ptr<PasswordGuard> PasswordGuards::unite(ByteView number, ByteView device) {
    return guards_[Bytes(number.begin(), number.end())] = peer(device, true);
}

Clock::duration SharedBrake::pause() {
    while (!failures_.empty() && elapsed(failures_.front()) >= forgotten_after) failures_.pop_front();
    return failures_.size() < failures_let_pass ? 0s : braked_pause;
}

void SharedBrake::note_failure() {
    failures_.push_back(Clock::now());
    if (failures_.size() > failures_let_pass) failures_.pop_front();
}

}  // namespace qz
