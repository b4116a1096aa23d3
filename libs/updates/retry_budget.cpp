#include "updates/retry_budget.h"

#include "diag/log.h"
#include "records/json.h"
#include "updates/ready_update.h"

namespace qz::updates {

namespace {

constexpr std::uint8_t most_attempts = 3;
constexpr std::chrono::seconds between_attempts = 30min, until_another_night = 12h;
constexpr auto later = "another-night", under_way = "installing";

records::RecordFile record_file(std::uint8_t component) {
    return {fmt::format("update-blocked-{}.v1.json", component_name(component)), "бюджет обновления", "v1", 4096};
}

}  // namespace

bool RetryBudget::see(const proto::UpdateManifest& release) {
    if (record_.version == release.version && record_.first_unix == release.issued_unix) return false;
    record_ = {.version = release.version, .first_unix = release.issued_unix, .last_unix = record_.last_unix};
    return true;
}

bool RetryBudget::allows(std::string_view version) const {
    if (record_.version != version || record_.fail_count >= most_attempts) return false;
    if (record_.reason && record_.reason != later) return false;
    const auto now = std::uint64_t(unix_seconds());
    // Once the clock was wrong: that must not keep updates away until then.
    if (now < record_.last_unix) return true;
    return std::chrono::seconds(now - record_.last_unix) >= (record_.reason ? until_another_night : between_attempts);
}

void RetryBudget::take() {
    ++record_.fail_count;
    record_.last_unix = std::uint64_t(unix_seconds());
    record_.reason.reset();
}

void RetryBudget::give_back() {
    if (record_.fail_count > 0) --record_.fail_count;
}

void RetryBudget::wait_for_another_night() {
    give_back();
    record_.last_unix = std::uint64_t(unix_seconds());
    record_.reason = later;
}

void RetryBudget::block() { record_.reason = "requires-action"; }
void RetryBudget::begin_installing() { record_.reason = under_way; }

bool RetryBudget::end_installing() {
    if (record_.reason != under_way) return false;
    record_.last_unix = std::uint64_t(unix_seconds());
    record_.reason.reset();
    return true;
}

RetryBudget read_budget(const platform::Path& state_dir, std::uint8_t component) {
    auto record = records::read_record<RetryBudget::Record>(state_dir, record_file(component));
    if (!record) diag("запись бюджета обновления отклонена: {}", record.error().text);
    return RetryBudget(record && *record ? std::move(**record) : RetryBudget::Record());
}

void keep(const platform::Path& state_dir, std::uint8_t component, const RetryBudget::Record& record) {
    const auto kept = records::write_record(state_dir, record_file(component), record);
    if (!kept) diag("запись бюджета обновления не сохранена: {}", kept.error().text);
}

}  // namespace qz::updates
