// How often this PC still tries a release that nobody asked for: three times, half an hour apart, and not at all once
// it has failed for good. It starts afresh with a newer release, not with a restart.
#pragma once
#include <optional>
#include <string>

#include "base/clock.h"
#include "platform/places.h"

namespace qz::updates {

class RetryBudget {
public:
    // Nothing is tried before a release was seen.
    void see(std::string_view version);

    bool allows(std::string_view version) const;
    void take();       // an attempt begins
    void give_back();  // ... and could not even fetch the release; the half hour stays
    void block();      // it failed for good

    struct Record {  // as it lies on the disk
        std::optional<std::string> version{};
        std::uint8_t fail_count = 0;  // attempts
        std::uint64_t first_unix = 0, last_unix = 0;
        std::optional<std::string> reason{};  // why there will be no more
        bool operator==(const Record&) const = default;
    };
    const Record& record() const { return record_; }

    RetryBudget() = default;
    explicit RetryBudget(Record record) : record_(std::move(record)) {}

private:
    void touch();
    Record record_;
    std::optional<Instant> last_attempt_;
};

// Both wait for the disk. What can't be read or kept is logged.
RetryBudget read_budget(const platform::Path& state_dir, std::uint8_t component);
void keep(const platform::Path& state_dir, std::uint8_t component, const RetryBudget::Record& record);

}  // namespace qz::updates
