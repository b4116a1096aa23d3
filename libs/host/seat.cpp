#include "host/seat.h"

#include "proto/policy.h"

namespace qz::host {

namespace {
std::uint64_t next_serial() {
    static std::uint64_t last = 0;
    return ++last;
}
}  // namespace

Seat::Seat(std::string session, link::PathFollower path)
    : session(std::move(session)), serial(next_serial()), path(std::move(path)) {}

Seat::~Seat() = default;

bool Seat::watched() const {
    return hosts() && path.has_road() && access.admitted && !access.awaiting_password && !access.peer_restricted &&
           (access.rights & proto::policy::view);
}

void refresh_input_ok(Seat& seat) {
    const auto& access = seat.access;
    seat.input_ok = seat.hosts() && access.admitted && !access.awaiting_password && !access.peer_restricted &&
                    (access.rights & proto::policy::control);
}

}  // namespace qz::host
