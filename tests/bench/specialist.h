// The specialist's program in a measurement: it notes when which change of a desktop came to be seen.
#pragma once
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

#include "desktop.h"
#include "support/road.h"

namespace qz::bench {

class Specialist {
public:
    // Comes to work on the PC with this address or number, whose password is "open sesame".
    Specialist(const test::Service& own, const std::string& address)
        : root_("QZ_PLATFORM_ROOT", own.folder.path()),
          state_("QZ_CLIENT_DIR", own.folder / "state"),
          program_({.pipe = pipe_name(), .tcp = {}, .admin = true}, [this](const ServiceEvent& event) { see(event); }) {
        send(command::FrameRingOpen{true});
        send(command::Connect{address});
        const auto open = program_.wait<event::SeatStatus>([](const auto& status) { return status.needs_password; });
        if (!open) throw std::runtime_error("no session");
        session = open->session;
        send(command::Access{session, SecretText("open sesame")});
    }
    std::string session;

    void send(ClientCommand command) { program_.send(std::move(command)); }

    struct Seen {
        Instant at;
        int number;
        double likeness;  // of the part that this change was about, when it was told
    };
    // The pictures since the last call.
    std::vector<Seen> take() {
        std::unique_lock guard(mutex_);
        changed_.wait(guard, [this] { return waiting_.empty(); });
        return std::exchange(seen_, {});
    }
    // To be told before the change is shown.
    void expect(int number, Part part) {
        std::lock_guard guard(mutex_);
        parts_.emplace(number, std::make_shared<Part>(std::move(part)));
    }
    event::Picture last() {
        std::lock_guard guard(mutex_);
        return last_;
    }

private:
    static constexpr std::size_t most_waiting = 8;  // large pictures

    void see(const ServiceEvent& event) {
        const auto* frame = std::get_if<event::Frame>(&event);
        if (!frame) return;
        const Instant now = Clock::now();
        const int number = number_in(frame->picture);
        std::unique_lock guard(mutex_);
        changed_.wait(guard, [this] { return waiting_.size() < most_waiting; });
        last_ = frame->picture;
        waiting_.push_back({now, number, frame->picture});
        changed_.notify_all();
    }
    // Comparing takes longer than the next picture needs to come.
    void compare(const std::stop_token& stop) {
        std::unique_lock guard(mutex_);
        while (changed_.wait(guard, stop, [this] { return !waiting_.empty(); })) {
            const auto& [at, number, picture] = waiting_.front();
            parts_.erase(parts_.begin(), parts_.lower_bound(number));
            const auto part = parts_.contains(number) ? parts_[number] : nullptr;
            guard.unlock();
            const Seen seen{at, number, part ? part->likeness(picture) : 0};
            guard.lock();
            seen_.push_back(seen);
            waiting_.pop_front();
            changed_.notify_all();
        }
    }

    struct Waiting {
        Instant at;
        int number;
        event::Picture picture;
    };
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<Waiting> waiting_;  // to be compared
    std::map<int, std::shared_ptr<Part>> parts_;
    std::vector<Seen> seen_;
    event::Picture last_;
    std::jthread comparing_{[this](const std::stop_token& stop) { compare(stop); }};
    const test::ScratchVariable root_, state_;
    test::Window program_;
};

}  // namespace qz::bench
