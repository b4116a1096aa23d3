// A connected program without a connection: what the host sends it can be read back.
#pragma once
#include "channel/eye.h"

namespace qz::test {

inline std::shared_ptr<Eye> connect_eye(Role role, Eyes* eyes = nullptr) {
    auto eye = std::make_shared<Eye>();
    eye->role = role;
    eye->outbox = std::make_shared<Outbox>();
    if (eyes) eyes->push_back(eye);
    return eye;
}

// Everything sent since the last call, the newest picture at the end.
inline std::vector<ServiceEvent> sent_to(Eye& eye) {
    // Marks the end: `take` would wait for something.
    eye.outbox->push(std::make_shared<const Bytes>());
    auto batch = eye.outbox->take();
    std::vector<ServiceEvent> events;
    if (!batch) return events;
    for (const auto& frame : batch->events)
        if (!frame->empty()) events.push_back(proto::unpack<ServiceEvent>(ByteView(*frame).subspan(4)).value());
    if (batch->picture)
        std::visit([&](auto& picture) { events.push_back(std::move(picture)); }, *batch->picture);
    return events;
}

}  // namespace qz::test
