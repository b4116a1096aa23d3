#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <string>

#include "bench.h"

namespace qz::bench {

static auto& all() {
    static std::map<std::string, std::function<void()>, std::less<>> all;
    return all;
}

Measurement::Measurement(std::string_view name, std::function<void()> run) { all().emplace(name, std::move(run)); }

double speed(std::size_t size, const std::function<void()>& step) {
    using Time = std::chrono::steady_clock;
    double best = 0;
    for (int run = 0; run < 10; ++run) {
        const auto start = Time::now();
        std::chrono::duration<double> taken;
        std::size_t steps = 0;
        do {
            for (int i = 0; i < 1000; ++i) step();
            steps += 1000;
            taken = Time::now() - start;
        } while (taken.count() < 0.05);
        best = std::max(best, double(size) * double(steps) / taken.count());
    }
    return best;
}

}  // namespace qz::bench

int main(int argc, char** argv) {
    const auto& all = qz::bench::all();
    if (argc == 1) {
        for (const auto& [name, run] : all) fmt::print("== {}\n", name), run();
        return 0;
    }
    for (int i = 1; i < argc; ++i) {
        const auto found = all.find(argv[i]);
        if (found == all.end()) {
            fmt::print(stderr, "no such measurement: {}\n", argv[i]);
            return 2;
        }
        found->second();
    }
}
