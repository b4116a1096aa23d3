#include "transfer/clipboard/grant.h"

#include <fmt/format.h>

#include "platform/random.h"
#include "platform/sessions.h"

namespace qz::clip {
namespace {

std::string name_of(std::uint64_t number) { return fmt::format("clipboard-{:016x}", number); }

bool at_the_screen(std::uint32_t session) {
    const auto console = platform::console_session();
    return console && console->id == session;
}

}  // namespace

void Cancel::set() {
    const std::lock_guard guard(lock_);
    set_ = true;
    if (shared_) shared_->writable()[0] = 1;
}

std::uint64_t Cancel::share(std::uint32_t reader) {
    const auto random = platform::random_bytes<8>();
    if (!random) return 0;
    const auto number = load_le<std::uint64_t>(random->data());
    auto memory = platform::SharedMemory::create(name_of(number), 1, reader);
    if (!memory) return 0;
    const std::lock_guard guard(lock_);
    shared_ = std::move(*memory);
    shared_->writable()[0] = set_;
    return number;
}

std::optional<Grant> Grant::make(Clock::duration time) {
    const auto console = platform::console_session();
    if (!console || console->display().empty() || time <= 0s) return {};
    return Grant{std::make_shared<Cancel>(), Clock::now() + time, console->id};
}

bool Grant::valid() const { return !cancel->is_set() && Clock::now() < deadline && at_the_screen(session); }

SharedGrant::SharedGrant(std::uint64_t cancel, std::uint64_t deadline) : deadline_(deadline) {
    if (auto memory = platform::SharedMemory::open(name_of(cancel), 1)) cancel_ = std::move(*memory);
}

bool SharedGrant::valid() const {
    return cancel_ && !cancel_->bytes()[0] && to_millis(Clock::now()) < deadline_ &&
           at_the_screen(platform::own_session());
}

std::uint64_t to_millis(Instant time) { return time.time_since_epoch() / 1ms; }

}  // namespace qz::clip
