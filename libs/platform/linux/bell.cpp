#include "platform/bell.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <vector>

namespace qz::platform {

Bell::Bell() : handle_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}
void Bell::ring() const { eventfd_write(handle_.get(), 1); }

void Bell::wait(Clock::duration limit, std::initializer_list<int> others) const {
    std::vector<pollfd> sources{{handle_.get(), POLLIN, 0}};
    for (const int other : others) sources.push_back({other, POLLIN, 0});
    const auto left = std::max<Clock::duration>(limit, 0ns);
    const timespec time{left / 1s, (left % 1s).count()};
    ppoll(sources.data(), sources.size(), &time, nullptr);
    eventfd_t rung;
    eventfd_read(handle_.get(), &rung);
}

}  // namespace qz::platform
