#include "transfer/report.h"

#include <algorithm>
#include <limits>

namespace qz::transfer {

constexpr std::uint64_t told_every = 65536;  // bytes
constexpr auto unknown = std::numeric_limits<std::uint32_t>::max();

Progress::Progress(const Report& report, std::string name, std::uint64_t size, Instant now)
    : told_to_(std::make_unique<decltype(report.progress)>(report.progress)),
      name_(std::move(name)),
      size_(size),
      measured_at_(now) {
    tell(false, true);
}

void Progress::reached(std::uint64_t done, Instant now) {
    if (done < done_) told_ = measured_ = done;  // it begins again
    done_ = done;
    if (done - told_ < told_every) return;
    told_ = done;
    measure(now);
    tell(false, true);
}

void Progress::succeeded() {
    done_ = size_;
    tell(true, true);
    told_to_.reset();
}

Progress::~Progress() {
    if (told_to_) tell(true, false);
}

void Progress::measure(Instant now) {
    const std::chrono::duration<double> time = elapsed(measured_at_, now);
    if (time < 1s) return;
    const auto rate = std::uint64_t(double(done_ - measured_) / time.count());
    rate_ = rate_ ? (rate + 7 * rate_) / 8 : rate;
    measured_ = done_;
    measured_at_ = now;
}

void Progress::tell(bool finished, bool ok) const {
    const auto left = rate_ ? std::min<std::uint64_t>((size_ - done_) / rate_, unknown) : unknown;
    (*told_to_)({name_, done_, size_, finished, ok, rate_, finished ? 0 : std::uint32_t(left)});
}

}  // namespace qz::transfer
