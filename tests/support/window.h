// A local program without a window: it connects to a service, sends commands and waits for events. Tests drive it
// directly, people and scripts through the program qz-window.
#pragma once
#include <condition_variable>
#include <deque>
#include <mutex>

#include "base/loop.h"
#include "channel/program/service_link.h"

namespace qz::test {

class Window {
public:
    // `seen` also gets every event, on the thread that receives them.
    explicit Window(Endpoint endpoint, std::function<void(const ServiceEvent&)> seen = {});

    void send(ClientCommand command) { link_.send(std::move(command)); }

    // The oldest event that `wanted` accepts and that nobody waited for yet; others are kept. Nothing when none comes
    // in time, or the service has ended the conversation.
    std::optional<ServiceEvent> wait(const std::function<bool(const ServiceEvent&)>& wanted,
                                     std::chrono::duration<double> limit = std::chrono::seconds(60));
    template <class Event>
    std::optional<Event> wait(
        const std::function<bool(const Event&)>& wanted = [](const Event&) { return true; },
        std::chrono::duration<double> limit = std::chrono::seconds(60)) {
        auto event = wait(
            [&](const ServiceEvent& event) {
                const auto* typed = std::get_if<Event>(&event);
                return typed && wanted(*typed);
            },
            limit);
        if (!event) return {};
        return std::get<Event>(std::move(*event));
    }

    // The newest picture that came since the last call.
    std::optional<event::Picture> wait_picture(std::chrono::duration<double> limit = std::chrono::seconds(60));

    // Why the conversation ended; nothing while it goes on.
    std::optional<std::string> ended();

private:
    void receive();

    std::function<void(const ServiceEvent&)> seen_;
    std::mutex mutex_;
    std::condition_variable came_;
    std::deque<ServiceEvent> events_;
    std::optional<event::Picture> picture_;
    std::optional<std::string> ended_;
    ServiceLink link_{[this] { receive(); }};
};

// Writes a picture of the event Frame; false when the file can't be written.
bool save_png(const event::Picture& picture, const std::string& file);

}  // namespace qz::test
