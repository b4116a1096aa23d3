#include "transfer/clipboard/worker.h"

#include <algorithm>

#include "diag/tasks.h"

namespace qz::clip {
namespace {

constexpr auto idle = 2s;  // without a command, before the helper may go

// Writing while another program holds the clipboard
constexpr auto write_limit = 2s;
constexpr int tries = 8;
constexpr Clock::duration first_pause = 50ms, longest_pause = 250ms;
constexpr auto look_every = 10ms;  // whether it is still wanted

// Whether nothing but copies lies between these two numbers of Clipboard::change.
bool copied(std::uint32_t before, std::uint32_t now) { return now - before < platform::Clipboard::most_copies; }

}  // namespace

Worker::Worker(std::unique_ptr<Access> access)
    : access_(std::move(access)),
      thread_(start_thread("qzandrel-clipboard", [this](const std::stop_token& stop) { run(stop); })) {}

void Worker::start(Command command, Grant grant) {
    const std::lock_guard guard(lock_);
    job_ = Job{std::move(command), std::move(grant)};
    news_.notify_one();
}

std::optional<Output> Worker::take_output() {
    const std::lock_guard guard(lock_);
    return std::exchange(output_, {});
}

void Worker::run(const std::stop_token& stop) {
    std::unique_lock guard(lock_);
    while (!stop.stop_requested()) {
        const auto has_job = [&] { return job_.has_value(); };
        if (!news_.wait_for(guard, stop, idle, has_job)) {
            guard.unlock();
            access_->rest();
            guard.lock();
            news_.wait(guard, stop, has_job);
            continue;
        }
        auto job = *std::exchange(job_, {});
        guard.unlock();
        Output output;
        contain("qzandrel-clipboard", [&] { output = perform(job); });
        if (!job.grant.valid()) access_->rest();
        guard.lock();
        output_ = std::move(output);
    }
}

Output Worker::perform(Job& job) {
    if (!job.grant.valid()) return {};
    const auto change = access_->change(job.grant);
    if (!change) return {};
    return std::visit([&](const auto& command) { return perform(command, job.grant, *change); }, job.command);
}

Output Worker::perform(Read, const Grant& grant, std::uint32_t change) {
    const Seen now{grant.session, change};
    if (seen_ == now) return NoNews{};
    auto found = access_->read(grant);
    const auto after = access_->change(grant);
    if (!found || !after || !grant.valid() || !copied(change, *after)) return {};
    const auto before = std::exchange(seen_, now);
    if (*after != change) return NoNews{};  // the next look finds what was copied just now
    return Found{std::move(found->content), before && before->session == now.session && copied(before->change, change)};
}

Output Worker::perform(const Apply& apply, const Grant& grant, std::uint32_t change) {
    const auto limit = Clock::now() + write_limit;
    auto pause = first_pause;
    for (int i = 0; i < tries && grant.valid() && Clock::now() < limit; ++i) {
        const auto applied = access_->apply(apply.value, change, grant);
        if (applied == Applied::applied) return find_written(apply.value, grant, change + 1);
        if (applied != Applied::busy) return {};
        const auto until = std::min(Clock::now() + pause, limit);
        while (Clock::now() < until && grant.valid()) std::this_thread::sleep_for(look_every);
        pause = std::min(2 * pause, longest_pause);
    }
    return {};
}

Found Worker::find_written(const Value& value, const Grant& grant, std::uint32_t change) {
    for (;;) {  // until it was read, or somebody has copied since: the next look finds that
        seen_ = {grant.session, change};
        auto found = access_->read(grant);
        const auto after = access_->change(grant);
        if (after == change && found && found->content) return {std::move(found->content), false};
        if (!after || !grant.valid() || copied(change, *after)) return {value, false};
        change = *after;  // nobody has: its program was slow to answer, or another one keeps it now
    }
}

}  // namespace qz::clip
