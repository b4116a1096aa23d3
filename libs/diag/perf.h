// Timings of named stages and the values of named gauges, when QZ_PERF is "1"; otherwise every call returns at once.
// While something is measured, one line every 5 seconds or more in the log and on standard error sums them up.
#pragma once
#include <optional>
#include <string_view>

#include "base/clock.h"

namespace qz::perf {

bool on();

// Names are literals: they are kept, not copied.
void record(std::string_view stage, Clock::duration time);
void gauge(std::string_view name, std::uint64_t value);

// Records the time from here to its end.
class Span {
public:
    explicit Span(std::string_view stage) : stage_(stage), start_(on() ? std::optional(Clock::now()) : std::nullopt) {}
    Span(const Span&) = delete;
    ~Span() {
        if (start_) record(stage_, elapsed(*start_));
    }

private:
    std::string_view stage_;
    std::optional<Instant> start_;
};

}  // namespace qz::perf
