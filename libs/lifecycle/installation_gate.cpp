#include "lifecycle/installation_gate.h"

#include <utility>

#include "diag/log.h"
#include "platform/errors.h"
#include "platform/locks.h"

namespace qz::lifecycle {

// How long an installer waits for the host's answer.
constexpr auto answer_limit = 10s;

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

void InstallationGate::finish_auto(std::uint64_t attempt) {
    if (const auto* update = std::get_if<AutoUpdate>(&phase_); update && update->id == attempt) phase_ = Open();
}

InstallationGate::SealTicket InstallationGate::request_seal(Reply reply) {
    if (std::holds_alternative<AutoUpdate>(phase_)) phase_ = Sealed();
    if (!std::holds_alternative<Open>(phase_)) return {.answer = sealed()};
    phase_ = Waiting{++seal_requests_, std::move(reply), Clock::now() + answer_limit};
    return {.id = seal_requests_};
}

void InstallationGate::abandon_seal(std::uint64_t id) {
    if (const auto* request = std::get_if<Waiting>(&phase_); request && request->id == id) phase_ = Open();
}

bool installation_complete(const platform::Path& install_dir) {
    const auto folder = platform::hold_folder(install_dir);
    const auto lock = folder ? platform::open_file(*folder, ".qz-install.lock") : std::unexpected(folder.error());
    if (!lock) return lock.error().code == platform::missing;
    const auto found = platform::info_of(*lock);
    if (!found || found->kind != platform::FileKind::file || !platform::lock_open(lock->get())) return false;
    if (found->size)
        diag("{}: блокировка содержит {} байт без держателя — пропускается",
             (install_dir / ".qz-install.lock").native(), found->size);
    return true;
}

}  // namespace qz::lifecycle
