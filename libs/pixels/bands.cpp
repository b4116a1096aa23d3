#include "pixels/bands.h"

#include <pthread.h>

#include <algorithm>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

namespace qz::pixels {
namespace {

constexpr std::uint32_t most_bands = 4;
constexpr std::uint32_t least_rows = 128;  // below this, other threads cost more than they bring

using Band = std::function<void(std::uint32_t, std::uint32_t)>;

// Lends its threads to one caller at a time. Never destroyed: its threads run until the process ends.
class BandPool {
public:
    explicit BandPool(std::uint32_t processors) {
        for (std::uint32_t i = 0; i + 1 < std::min(processors, most_bands); ++i)
            std::thread([this, i] {
                pthread_setname_np(pthread_self(), ("qz-pixels-band" + std::to_string(i)).c_str());
                std::unique_lock lock(mutex_);
                for (;;) {
                    work_ready_.wait(lock, [this] { return next_ < rows_; });
                    take_band(lock);
                }
            }).detach();
    }

    void run(std::uint32_t rows, std::uint32_t step, const Band& band) {
        std::lock_guard turn(callers_);
        std::unique_lock lock(mutex_);
        band_ = &band;
        rows_ = rows;
        step_ = step;
        next_ = 0;
        work_ready_.notify_all();
        while (next_ < rows_) take_band(lock);
        all_done_.wait(lock, [this] { return running_ == 0; });
        if (auto failure = std::exchange(failure_, nullptr)) std::rethrow_exception(failure);
    }

private:
    void take_band(std::unique_lock<std::mutex>& lock) {
        const auto first = next_;
        next_ = std::min(first + step_, rows_);
        ++running_;
        const auto end = next_;
        lock.unlock();
        std::exception_ptr failure;
        try {
            (*band_)(first, end);
        } catch (...) {
            failure = std::current_exception();
        }
        lock.lock();
        if (failure) failure_ = failure;
        if (--running_ == 0) all_done_.notify_one();
    }

    std::mutex callers_, mutex_;
    std::condition_variable work_ready_, all_done_;
    const Band* band_ = nullptr;
    std::uint32_t rows_ = 0, step_ = 0, next_ = 0, running_ = 0;
    std::exception_ptr failure_;
};

}  // namespace

std::uint32_t band_rows(std::uint32_t rows, std::uint32_t processors) {
    const auto bands = rows < least_rows ? 1 : std::clamp(processors, 1u, most_bands);
    const auto each = std::max((rows + bands - 1) / bands, 1u);
    return each + each % 2;
}

void run_bands(std::uint32_t rows, const Band& band) {
    static const std::uint32_t processors = std::thread::hardware_concurrency();
    const auto step = band_rows(rows, processors);
    if (step >= rows) return band(0, rows);
    static BandPool& pool = *new BandPool(processors);
    pool.run(rows, step, band);
}

void run_bands(Rows rows, const Band& band) {
    if (rows.empty()) return;
    run_bands(rows.end - rows.first, [&](auto first, auto end) { band(rows.first + first, rows.first + end); });
}

}  // namespace qz::pixels
