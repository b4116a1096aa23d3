// Two ends of a session in one thread, for tests of transfers: what one sends reaches the other late, out of order or
// never, and time is what the test says.
#pragma once
#include <deque>
#include <functional>
#include <random>
#include <vector>

#include "support/person.h"
#include "transfer/intake.h"

namespace qz::transfer::test_peers {

// Work is done before the next step looks for it.
inline const Worker at_once = [](std::move_only_function<void()> work) { work(); };

// What the people at one PC saw.
struct Seen {
    std::vector<event::FileProgress> progress;
    std::vector<std::string> texts, log;

    Report report() {
        return {[this](event::FileProgress event) { progress.push_back(std::move(event)); },
                [this](std::string text) { texts.push_back(std::move(text)); },
                [this](const std::string& name, std::uint64_t size, bool ok) {
                    log.push_back(name + " " + std::to_string(size) + (ok ? " ok" : " failed"));
                }};
    }
    std::string last() const { return texts.empty() ? "" : texts.back(); }
};

// One direction.
template <class Message>
class Road {
public:
    double lost = 0, late = 0;                     // shares of all messages
    bool silent = false;                           // loses everything
    std::size_t width = 1 << 20, queue = 1 << 20;  // messages that pass at a time, and that wait at most
    int length = 0;                                // deliveries that a message is under way

    bool send(Message message) {
        if (silent || under_way_.size() >= queue || chance(lost)) return true;
        const bool waits = !under_way_.empty() && chance(late);
        under_way_.insert(waits ? std::prev(under_way_.end()) : under_way_.end(), std::move(message));
        return true;
    }
    // Answers that come back meanwhile wait for the next time.
    void deliver(const auto& to) {
        const auto passing = std::ptrdiff_t(std::min(width, under_way_.size()));
        passed_.emplace_back(std::move_iterator(under_way_.begin()), std::move_iterator(under_way_.begin() + passing));
        under_way_.erase(under_way_.begin(), under_way_.begin() + passing);
        while (passed_.size() > std::size_t(length)) {  // more than one once it has become shorter
            const auto arrived = std::move(passed_.front());
            passed_.pop_front();
            for (auto& message : arrived) to(message);
        }
    }
    std::size_t waiting() const { return under_way_.size(); }

private:
    bool chance(double share) { return std::uniform_real_distribution<>(0, 1)(random_) < share; }
    std::deque<Message> under_way_;
    std::deque<std::vector<Message>> passed_;  // by delivery
    std::mt19937 random_{1};
};

}  // namespace qz::transfer::test_peers
