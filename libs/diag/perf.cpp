#include "diag/perf.h"

#include <condition_variable>
#include <cstdio>
#include <mutex>

#include "diag/log.h"
#include "diag/perf_book.h"
#include "diag/tasks.h"
#include "platform/places.h"

namespace qz::perf {
namespace {

// Writes reports on a thread of its own, away from what is measured. Lives as long as the process.
class Reporter {
public:
    Reporter() try {
        start_thread("qzandrel-perf", [this] { run(); }).detach();
        running_ = true;
    } catch (const std::system_error&) {
    }

    void submit(Report report) {
        std::lock_guard hold(gate_);
        if (running_ && waiting_.size() < 2) {
            waiting_.push_back(std::move(report));
            wake_.notify_one();
            return;
        }
        ++(running_ ? losses_.queue_full : losses_.unavailable);
        losses_.samples += report.samples();
    }

private:
    void run() {
        for (std::unique_lock hold(gate_);;) {
            wake_.wait(hold, [this] { return !waiting_.empty(); });
            const auto report = std::move(waiting_.front());
            waiting_.erase(waiting_.begin());
            const auto losses = losses_;
            hold.unlock();
            const auto text = text_of(report, losses);
            write_log(text);
            std::fputs((text + '\n').c_str(), stderr);  // nobody need be reading
            hold.lock();
        }
    }

    std::mutex gate_;
    std::condition_variable wake_;
    std::vector<Report> waiting_;
    Losses losses_;
    bool running_ = false;
};

std::mutex book_gate;
Book book;

void submit(std::optional<Report> report) {
    if (!report) return;
    static auto& reporter = *new Reporter;
    reporter.submit(std::move(*report));
}

}  // namespace

bool on() {
    static const bool set = platform::variable("QZ_PERF") == "1";
    return set;
}

void record(std::string_view stage, Clock::duration time) {
    if (!on()) return;
    std::unique_lock hold(book_gate);
    auto report = book.record(stage, time, Clock::now());
    hold.unlock();
    submit(std::move(report));
}

void gauge(std::string_view name, std::uint64_t value) {
    if (!on()) return;
    std::unique_lock hold(book_gate);
    auto report = book.gauge(name, value, Clock::now());
    hold.unlock();
    submit(std::move(report));
}

}  // namespace qz::perf
