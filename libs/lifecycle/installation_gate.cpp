#include "lifecycle/installation_gate.h"

#include <utility>

#include "diag/log.h"
#include "platform/errors.h"
#include "platform/locks.h"
#include "records/trusted_files.h"

namespace qz::lifecycle {

// How long an installer waits for the host's answer.
constexpr auto answer_limit = 10s;
constexpr auto short_work = 10s;  // the service manager undoes a killed installation; others only look at the lock

bool InstallationGate::decide(bool busy) {
    if (!std::holds_alternative<Waiting>(phase_)) return sealed();
    const auto request = std::get<Waiting>(std::exchange(phase_, Open()));
    const bool yields = !busy && Clock::now() < request.deadline;
    // An installer that has gone must not leave the service sealed.
    if (request.reply(yields) && yields) phase_ = Sealed();
    return sealed();
}

std::optional<std::uint64_t> InstallationGate::begin_auto() {
    if (!std::holds_alternative<Open>(phase_)) return std::nullopt;
    phase_ = AutoUpdate{++auto_attempts_};
    return auto_attempts_;
}

void InstallationGate::let_in(std::uint64_t attempt, std::uint32_t installer_process) {
    if (auto* update = std::get_if<AutoUpdate>(&phase_); update && update->id == attempt)
        update->installer = installer_process;
}

void InstallationGate::finish_auto(std::uint64_t attempt) {
    if (const auto* update = std::get_if<AutoUpdate>(&phase_); update && update->id == attempt) phase_ = Open();
}

InstallationGate::SealTicket InstallationGate::request_seal(std::uint32_t installer_process, Reply reply) {
    // A session may have begun since its start: it asks like any other.
    const auto* update = std::get_if<AutoUpdate>(&phase_);
    if (update && update->installer == installer_process) phase_ = Open();
    if (!std::holds_alternative<Open>(phase_)) return {.answer = sealed()};
    phase_ = Waiting{++seal_requests_, std::move(reply), Clock::now() + answer_limit};
    return {.id = seal_requests_};
}

void InstallationGate::abandon_seal(std::uint64_t id) {
    if (const auto* request = std::get_if<Waiting>(&phase_); request && request->id == id) phase_ = Open();
}

Result<platform::Handle> take_install_lock(const platform::Path& install_dir) {
    const auto folder = setup::acl::lock_chain(install_dir);
    if (!folder) return fail(folder.error());
    for (;;) {
        // Whoever may open the file may lock it: it must belong to the machine.
        auto lock = platform::create_file(*folder, install_lock_name, platform::private_file());
        if (!lock && lock.error().code == platform::exists) lock = platform::open_file(*folder, install_lock_name);
        if (!lock && lock.error().code == platform::redirected)
            return fail("блокировка установки является reparse point");
        if (auto trusted = setup::acl::retain_policy(install_dir / install_lock_name, {}); !trusted)
            return fail(trusted.error());
        if (lock)
            if (auto locked = platform::lock_open(lock->get(), short_work); !locked) lock = fail(locked.error());
        if (!lock)
            return fail("установка уже выполняется или блокировка недоступна: " + lock.error().text, lock.error().code);
        // A removal deletes the file that others wait for.
        if (const auto found = platform::info_of(*lock); !found || found->names) return lock;
    }
}

bool installation_complete(const platform::Path& install_dir) {
    // The folder itself may lie behind a link.
    const auto folder = platform::open_plain_file(install_dir);
    const auto lock = folder ? platform::open_file(*folder, install_lock_name) : std::unexpected(folder.error());
    // An installation has nothing to do with programs that may not open it, such as a service that a person started.
    if (!lock) return lock.error().code == platform::missing || lock.error().code == platform::denied;
    const auto found = platform::info_of(*lock);
    if (!found || found->kind != platform::FileKind::file || !platform::lock_open(lock->get())) return false;
    if (found->size)
        diag("{}: блокировка содержит {} байт без держателя — пропускается", (install_dir / install_lock_name).native(),
             found->size);
    return true;
}

}  // namespace qz::lifecycle
