// Measurements of build/bin/qz-bench: each is a function in a file of its own, listed by name.
#pragma once
#include <functional>
#include <string_view>

namespace qz::bench {

struct Measurement {
    Measurement(std::string_view name, std::function<void()> run);
};

// Bytes a second that `step` moves, `size` at each call; the best of several short runs.
double speed(std::size_t size, const std::function<void()>& step);

}  // namespace qz::bench
