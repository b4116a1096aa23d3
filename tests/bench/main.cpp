#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <string>

#include "bench.h"
#include "platform/files.h"

namespace qz::bench {

static auto& all() {
    static std::map<std::string, std::function<void()>, std::less<>> all;
    return all;
}

static auto& options() {
    static std::map<std::string, std::string, std::less<>> options;
    return options;
}

Measurement::Measurement(std::string_view name, std::function<void()> run) { all().emplace(name, std::move(run)); }

std::optional<std::string> option(std::string_view name) {
    const auto found = options().find(name);
    return found == options().end() ? std::nullopt : std::optional(found->second);
}

double quantile(std::vector<double> values, double part) {
    if (values.empty()) return NAN;
    const auto at = values.begin() + std::ptrdiff_t(double(values.size() - 1) * part);
    std::ranges::nth_element(values, at);
    return *at;
}

double processor_ms(clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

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

// Measurements by their names, all when there are none, with options of the form "name=value".
int main(int argc, char** argv) {
    using namespace qz;
    // The service gives pictures through shared memory only to programs that it knows by their files.
    const auto known = platform::own_image().parent_path() / "q-zandrel-admin-bench";
    if (platform::own_image() != known) execv(known.c_str(), argv);

    const auto& all = bench::all();
    std::vector<std::function<void()>> wanted;
    for (const std::string_view argument : std::span(argv, std::size_t(argc)).subspan(1)) {
        if (const auto sign = argument.find('='); sign != argument.npos) {
            bench::options().emplace(argument.substr(0, sign), argument.substr(sign + 1));
        } else if (const auto found = all.find(argument); found != all.end()) {
            wanted.push_back(found->second);
        } else {
            fmt::print(stderr, "no such measurement: {}\n", argument);
            return 2;
        }
    }
    if (wanted.empty())
        for (const auto& [name, run] : all) fmt::print("== {}\n", name), run();
    for (const auto& run : wanted) run();
}
