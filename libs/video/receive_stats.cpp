#include "video/receive_stats.h"

#include <array>
#include <atomic>

#include "diag/perf.h"

namespace qz::picture {
namespace {

std::array<std::atomic<std::uint64_t>, 3> counts;

}  // namespace

void count_trouble(Trouble trouble) {
    ++counts[std::size_t(trouble)];
    set_receive_gauges();
}

void set_receive_gauges() {
    perf::gauge("rx.stability.schema", 1);
    perf::gauge("rx.freeze.count", counts[std::size_t(Trouble::freeze)]);
    perf::gauge("rx.decode_err.count", counts[std::size_t(Trouble::decode_error)]);
    perf::gauge("rx.decode_drop.count", counts[std::size_t(Trouble::decode_drop)]);
}

}  // namespace qz::picture
