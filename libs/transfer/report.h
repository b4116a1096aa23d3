// What the people at this PC learn of a transfer.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "base/clock.h"
#include "channel/events.h"

namespace qz::transfer {

inline constexpr char session_closed[] = "сеанс закрыт";  // why a file stays behind

struct Report {
    std::function<void(event::FileProgress)> progress;
    std::function<void(std::string text)> notice;
    // A line in the session's own log, for a transfer that came to its end. What was received is named as it lies
    // here: under its first name there may be somebody else's file.
    std::function<void(const std::string& name, std::uint64_t size, bool ok)> log;
};

// The progress of one transfer: told at its start, after every 64 KiB and at its end. One that goes before it is done
// has failed.
class Progress {
public:
    Progress(const Report& report, std::string name, std::uint64_t size, Instant now);
    Progress(Progress&&) noexcept = default;
    ~Progress();

    void reached(std::uint64_t done, Instant now);
    void succeeded();

    const std::string& name() const { return name_; }
    std::uint64_t size() const { return size_; }

private:
    void measure(Instant now);
    void tell(bool finished, bool ok) const;

    std::unique_ptr<const decltype(Report::progress)> told_to_;  // until the end
    std::string name_;
    std::uint64_t size_, done_ = 0, told_ = 0;
    std::uint64_t rate_ = 0, measured_ = 0;  // bytes a second, and where they were last measured
    Instant measured_at_;
};

}  // namespace qz::transfer
