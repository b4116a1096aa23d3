// How often this PC still tries a release that nobody asked for: three times, half an hour apart, and not at all once
// it has failed for good. What only stood in its way for a while costs no try, but the rest of the night. It starts
// afresh with another release, not with a restart.
#pragma once
#include <optional>
#include <string>

#include "base/clock.h"
#include "platform/places.h"
#include "proto/releases.h"

namespace qz::updates {

class RetryBudget {
public:
    // Nothing is tried before a release was seen. Whether it is another one than before: also an older one, or another
    // file under the same version, after one that nobody could prove.
    bool see(const proto::UpdateManifest& release);

    bool allows(std::string_view version) const;
    void take();       // an attempt begins
    void give_back();  // it could not even fetch the release; the half hour stays
    void wait_for_another_night();
    void block();  // it failed for good

    // An installation ends this service. The next one learns from this that it had begun.
    void begin_installing();
    bool end_installing();  // whether it had

    struct Record {  // as it lies on the disk
        std::optional<std::string> version{};
        std::uint8_t fail_count = 0;                  // attempts
        std::uint64_t first_unix = 0, last_unix = 0;  // when the release was issued, and last tried
        std::optional<std::string> reason{};          // why there will be no more, or not yet
        bool operator==(const Record&) const = default;
    };
    const Record& record() const { return record_; }

    RetryBudget() = default;
    explicit RetryBudget(Record record) : record_(std::move(record)) {}

private:
    Record record_;
};

// Both wait for the disk. What can't be read or kept is logged.
RetryBudget read_budget(const platform::Path& state_dir, std::uint8_t component);
void keep(const platform::Path& state_dir, std::uint8_t component, const RetryBudget::Record& record);

}  // namespace qz::updates
