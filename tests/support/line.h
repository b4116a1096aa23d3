// A line between two networks, like those that people have at home: with a rate, a delay, a queue and random loss.
#pragma once
#include <mutex>
#include <thread>

#include "base/clock.h"
#include "support/network.h"

namespace qz::test {

// For each direction by itself. A packet that would wait longer than the queue holds is dropped.
struct LineSpeed {
    double mbit = 1000;
    std::chrono::milliseconds delay{0}, queue{50};
    double loss = 0;   // share of the packets
    double burst = 0;  // bytes that pass at once after a pause
};

class Line {
public:
    // The first network gets the address 10.77.<number>.1, the second 10.77.<number>.2. Needs /dev/net/tun.
    Line(const Network& first, const Network& second, const LineSpeed& speed, int number = 0);
    Line(const Line&) = delete;

    void change(const LineSpeed& speed);

    struct Carried {
        std::uint64_t packets = 0, bytes = 0, dropped = 0, lost = 0;
        Clock::duration longest_wait{};  // in the queue
    };
    // From the first network to the second, and back; since the line was laid.
    std::array<Carried, 2> carried() const;

private:
    void run(const std::stop_token& stop);

    const std::array<platform::Handle, 2> ends_;
    mutable std::mutex mutex_;
    LineSpeed speed_;
    std::array<Carried, 2> carried_;
    std::jthread thread_;
};

}  // namespace qz::test
