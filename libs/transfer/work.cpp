#include "transfer/work.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <set>

#include "diag/log.h"
#include "diag/tasks.h"

namespace qz::transfer {
namespace {

using Work = std::move_only_function<void()>;

constexpr auto stuck_after = std::chrono::seconds(10);  // a drive that doesn't answer keeps a thread
constexpr std::size_t most_stuck = 8;                   // times as many as may work
constexpr auto idle_limit = std::chrono::seconds(5);    // of a thread: the next piece of a file comes sooner
constexpr auto look_again = std::chrono::seconds(1);    // whether another one is stuck: nobody tells

std::atomic<int> unfinished = 0;  // pieces of work, on all threads

struct Threads {
    explicit Threads(std::size_t most) : most(most) {}

    const std::size_t most;
    std::mutex mutex;
    std::condition_variable news;
    std::deque<Work> waiting;
    std::size_t running = 0;
    std::multiset<std::chrono::steady_clock::time_point> at_work;  // since when

    // Others take the places of those that are stuck.
    bool has_place() const {
        const auto before = std::chrono::steady_clock::now() - stuck_after;
        const auto stuck = std::size_t(std::ranges::distance(at_work.begin(), at_work.upper_bound(before)));
        return at_work.size() - stuck < most;
    }
    // Until there is something to do, or too long nothing.
    void rest(std::unique_lock<std::mutex>& lock) {
        const auto may_go_on = [this] { return !waiting.empty() && has_place(); };
        while (!news.wait_for(lock, waiting.empty() ? idle_limit : look_again, may_go_on))
            if (waiting.empty()) return;
    }
};

void run(Threads& threads) {
    std::unique_lock lock(threads.mutex);
    for (;;) {
        threads.rest(lock);
        if (threads.waiting.empty()) break;
        auto work = std::move(threads.waiting.front());
        threads.waiting.pop_front();
        const auto place = threads.at_work.insert(std::chrono::steady_clock::now());
        lock.unlock();
        work();
        work = {};
        --unfinished;
        lock.lock();
        threads.at_work.erase(place);
    }
    --threads.running;
}

void add(const std::shared_ptr<Threads>& threads, Work work) {
    const std::lock_guard lock(threads->mutex);
    ++unfinished;
    threads->waiting.push_back(std::move(work));
    threads->news.notify_one();
    const auto free = threads->running - threads->at_work.size();
    if (free >= std::min(threads->waiting.size(), threads->most) || threads->running >= threads->most * most_stuck)
        return;
    try {
        start_thread("файлы", [threads] { run(*threads); }).detach();
        ++threads->running;
    } catch (const std::system_error& error) {
        diag("поток для файлов не создан: {}", error.what());  // the next piece of work tries it again
    }
}

}  // namespace

Worker own_threads(std::size_t most) {
    return [threads = std::make_shared<Threads>(most)](Work work) { add(threads, std::move(work)); };
}

bool own_threads_rest(std::chrono::milliseconds limit) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (unfinished) {
        if (std::chrono::steady_clock::now() >= end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true;
}

}  // namespace qz::transfer
