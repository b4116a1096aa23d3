// The lines that people have, for measurements over them.
#pragma once
#include <cstdio>

#include "bench.h"
#include "support/line.h"

namespace qz::bench {

struct LineCase {
    const char* name;
    test::LineSpeed speed;
    double meanwhile = 0;  // Mbit/s in the middle third of each load
};
constexpr LineCase line_cases[] = {
    {"lan", {1000, 0ms, 50ms, 0}},  {"20", {20, 30ms, 50ms, 0}},       {"10", {10, 20ms, 100ms, 0}},
    {"5", {5, 20ms, 150ms, 0}},     {"loss", {10, 20ms, 100ms, 0.01}}, {"change", {20, 30ms, 50ms, 0}, 3},
    {"short", {20, 15ms, 25ms, 0}}, {"shorter", {50, 10ms, 10ms, 0}},  {"shaped", {20, 0ms, 50ms, 0, 64'000}},
};

// Those that "line=" names, or all; "MBIT,DELAY_MS,QUEUE_MS,LOSS_PERCENT" is one of its own.
void for_chosen_lines(const auto& measure) {
    const auto chosen = option("line");
    test::LineSpeed own;
    double delay = 0, queue = 0, loss = 0;
    if (chosen && std::sscanf(chosen->c_str(), "%lf,%lf,%lf,%lf", &own.mbit, &delay, &queue, &loss) == 4) {
        own.delay = std::chrono::milliseconds(int(delay));
        own.queue = std::chrono::milliseconds(int(queue));
        own.loss = loss / 100;
        return measure(LineCase{"own", own});
    }
    for (const auto& one : line_cases)
        if (!chosen || *chosen == one.name) measure(one);
}

}  // namespace qz::bench
