// An event encoded for any number of programs, made from whichever struct of events.h it is:
//
//   fanout(programs, event::StatusLine{"..."});
//
// Its readers have the whole set at hand (ServiceEvent); who only tells something compiles just what it tells.
#pragma once
#include <optional>

#include "channel/events.h"
#include "proto/compact.h"

namespace qz {

using SharedFrame = std::shared_ptr<const Bytes>;  // a message with its length in front

class PackedEvent {
public:
    template <class E>
        requires requires { proto::IndexIn<E, ServiceEvent::Variant>::value; }
    PackedEvent(const E& event) {
        Bytes frame(4);
        proto::compact::put_varint(frame, proto::IndexIn<E, ServiceEvent::Variant>::value);
        proto::compact::put(frame, event);
        finish(std::move(frame));
        if constexpr (std::same_as<E, event::UpdateNotice>) component_ = event.component;
        if constexpr (std::same_as<E, event::Outcome>) component_ = 1;
    }
    // The same event, marked with the session that it is about.
    PackedEvent about(std::string_view session) const;

    // Null when it is too large for a program.
    const SharedFrame& frame() const { return frame_; }
    // Meant for one kind of program: 1 the Client's, 2 the Admin's.
    std::optional<std::uint8_t> component() const { return component_; }

private:
    PackedEvent() = default;
    void finish(Bytes frame);

    SharedFrame frame_;
    std::optional<std::uint8_t> component_;
};

// Pictures take a road of their own: only the newest one waits for each program.
using PictureEvent = std::variant<event::Frame, event::FrameAlt, event::FrameDelta>;

}  // namespace qz
