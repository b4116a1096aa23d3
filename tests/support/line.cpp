#include "support/line.h"

#include <arpa/inet.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>

#include <cstring>
#include <queue>
#include <random>
#include <stdexcept>

#include "base/bytes.h"

namespace qz::test {
namespace {

using Time = std::chrono::steady_clock;  // tests may move the other one

constexpr std::size_t header = 10;  // what the device puts before each packet

// Lays the device "line<number>" into the current network. What that network sends there can be read from the result.
platform::Handle open_end(int number, int end_number) {
    const auto check = [](bool done, const char* what) {
        if (!done) throw std::runtime_error(std::string("no line: ") + what);
    };
    // With a header (IFF_VNET_HDR) a packet may leave its checksum to the other end, as with a real network card.
    platform::Handle end(open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC));
    ifreq device{};
    std::strcpy(device.ifr_name, ("line" + std::to_string(number)).c_str());
    device.ifr_flags = IFF_TUN | IFF_NO_PI | IFF_VNET_HDR;
    check(end && !ioctl(end.get(), TUNSETIFF, &device) && !ioctl(end.get(), TUNSETOFFLOAD, TUN_F_CSUM), "/dev/net/tun");

    const platform::Handle control(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const auto set = [&](unsigned long what) { check(!ioctl(control.get(), what, &device), device.ifr_name); };
    const auto set_address = [&](unsigned long what, const char* text) {
        sockaddr_in value{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {inet_addr(text)}, .sin_zero = {}};
        std::memcpy(&device.ifr_addr, &value, sizeof value);
        set(what);
    };
    device.ifr_qlen = 10'000;  // so that only the line's own queue drops anything
    set(SIOCSIFTXQLEN);
    set_address(SIOCSIFADDR, ("10.77." + std::to_string(number) + "." + std::to_string(end_number)).c_str());
    set_address(SIOCSIFNETMASK, "255.255.255.0");
    device.ifr_flags = IFF_UP | IFF_RUNNING;
    set(SIOCSIFFLAGS);
    std::strcpy(device.ifr_name, "lo");
    set(SIOCSIFFLAGS);
    return end;
}

// What is on its way in one direction.
struct Lane {
    struct Packet {
        Time::time_point arrives;
        Bytes data;
    };
    std::mt19937 random;  // of its own: the n-th packet fares the same, whatever the other direction does
    std::queue<Packet> under_way{};
    Time::time_point idle_from{};

    void take_in(int from, const LineSpeed& speed, Line::Carried& carried) {
        std::uint8_t data[4096];
        for (int count = 0; count < 64; ++count) {  // then the other direction
            const auto size = read(from, data, sizeof data);
            if (size <= 0) return;
            if (data[header] >> 4 != 4) continue;  // the system's own IPv6 messages
            const auto time = [&](double bytes) {
                return std::chrono::nanoseconds(std::int64_t(bytes * 8 * 1000 / speed.mbit));
            };
            const auto now = Time::now(), begin = std::max(now - time(speed.burst), idle_from);
            if (begin - now > speed.queue) {
                ++carried.dropped;
                continue;
            }
            carried.longest_wait = std::max<Clock::duration>(carried.longest_wait, begin - now);
            idle_from = begin + time(double(std::size_t(size) - header));
            if (random() < speed.loss * 0x1p32) {
                ++carried.lost;
                continue;
            }
            under_way.push({std::max(now, idle_from) + speed.delay, {data, data + size}});
        }
    }
    void let_out(int to, Line::Carried& carried) {
        for (; !under_way.empty() && under_way.front().arrives <= Time::now(); under_way.pop()) {
            const auto& data = under_way.front().data;
            if (write(to, data.data(), data.size()) < 0) continue;  // the network has gone
            ++carried.packets;
            carried.bytes += data.size() - header;
        }
    }
};

}  // namespace

Line::Line(const Network& first, const Network& second, const LineSpeed& speed, int number)
    : ends_{first.run([&] { return open_end(number, 1); }), second.run([&] { return open_end(number, 2); })},
      speed_(speed),
      thread_([this](const std::stop_token& stop) { run(stop); }) {}

void Line::change(const LineSpeed& speed) {
    std::lock_guard guard(mutex_);
    speed_ = speed;
}

std::array<Line::Carried, 2> Line::carried() const {
    std::lock_guard guard(mutex_);
    return carried_;
}

void Line::run(const std::stop_token& stop) {
    // Packets leave on time on a busy machine too, where that is allowed.
    const sched_param first_of_all{.sched_priority = 1};
    if (sched_setscheduler(0, SCHED_FIFO, &first_of_all)) prctl(PR_SET_TIMERSLACK, 1);

    Lane lanes[]{{std::mt19937(1)}, {std::mt19937(2)}};
    pollfd wakers[]{{ends_[0].get(), POLLIN, 0}, {ends_[1].get(), POLLIN, 0}};
    while (!stop.stop_requested()) {
        auto next = Time::now() + 50ms;
        for (const auto& lane : lanes)
            if (!lane.under_way.empty()) next = std::min(next, lane.under_way.front().arrives);
        const auto left = std::max(next - Time::now(), Time::duration::zero()).count();
        const timespec pause{left / 1'000'000'000, left % 1'000'000'000};
        ppoll(wakers, 2, &pause, nullptr);
        std::lock_guard guard(mutex_);
        for (std::size_t i : {0, 1}) {
            lanes[i].let_out(ends_[1 - i].get(), carried_[i]);
            lanes[i].take_in(ends_[i].get(), speed_, carried_[i]);
        }
    }
}

}  // namespace qz::test
