// Measurements of build/bin/qz-bench: each is a function in a file of its own, listed by name.
#pragma once
#include <ctime>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qz::bench {

struct Measurement {
    Measurement(std::string_view name, std::function<void()> run);
};

// The value of "name=value" on the command line.
std::optional<std::string> option(std::string_view name);

// Bytes a second that `step` moves, `size` at each call; the best of several short runs.
double speed(std::size_t size, const std::function<void()>& step);

// What the processor has done for a process so far, in milliseconds; for this one unless told otherwise.
double processor_ms(clockid_t clock = CLOCK_PROCESS_CPUTIME_ID);

// The value below which this part of them lies.
double quantile(std::vector<double> values, double part);

}  // namespace qz::bench
