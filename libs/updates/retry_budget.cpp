#include "updates/retry_budget.h"

#include "base/version.h"
#include "diag/log.h"
#include "records/json.h"
#include "updates/ready_update.h"

namespace qz::updates {

namespace {

constexpr std::uint8_t most_attempts = 3;
constexpr auto between_attempts = 30min;

records::RecordFile record_file(std::uint8_t component) {
    return {fmt::format("update-blocked-{}.v1.json", component_name(component)), "бюджет обновления", "v1", 4096};
}

}  // namespace

void RetryBudget::touch() { record_.last_unix = std::uint64_t(unix_seconds()); }

void RetryBudget::see(std::string_view version) {
    if (!parse_version(version) || (record_.version && !is_newer(version, *record_.version))) return;
    record_ = {.version = std::string(version), .first_unix = std::uint64_t(unix_seconds())};
    last_attempt_.reset();
    touch();
}

bool RetryBudget::allows(std::string_view version) const {
    return record_.version == version && record_.fail_count < most_attempts && !record_.reason &&
           (!last_attempt_ || elapsed(*last_attempt_) >= between_attempts);
}

void RetryBudget::take() {
    ++record_.fail_count;
    last_attempt_ = Clock::now();
    touch();
}

void RetryBudget::give_back() {
    if (record_.fail_count > 0) --record_.fail_count;
    touch();
}

void RetryBudget::block() {
    record_.reason = "requires-action";
    touch();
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
