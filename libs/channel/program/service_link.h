// A program's conversation with the service of this PC. A thread of its own carries it on; everything here may be
// called from any other thread and never waits.
//
//   ServiceLink service([&] { wake_my_loop(); });
//   service.connect(*resolve_endpoint());
//   service.send(command::SetLanOnly{true});
//   ... in the program's own loop:
//   const auto status = service.status();
//   for (auto& event : service.take_events()) ...
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "channel/commands.h"
#include "channel/endpoint.h"
#include "channel/events.h"

namespace boost::asio {
class io_context;
}

namespace qz {

class ServiceLink {
public:
    // `news` is called on the link's thread when there are events again, or the status has changed.
    explicit ServiceLink(std::function<void()> news = {});
    ~ServiceLink();  // what was sent before still reaches a service that takes it within a second

    // Begins a conversation; one that goes on ends at once. Nothing here begins another one by itself, only a service
    // that refuses the program on the pipe is asked up to five times: it may be about to write its gate pass.
    void connect(Endpoint endpoint);

    // Commands go out in their order. Those that wait while there is no connection go out with the next one.
    void send(ClientCommand command);

    // All that came since the last call, in order. Pictures always come as Frame, FrameAlt or FrameDelta.
    std::vector<ServiceEvent> take_events();

    // Why a conversation ended in which the service said something that this program doesn't know.
    static constexpr auto other_version = "Окно и служба разных версий — перезапустите Q-Zandrel";

    struct Status {
        enum { closed, connecting, open } phase = closed;  // open: the service has answered
        std::string reason;                                // why it closed, for the user
    };
    // The events that came before it closed are there once this says so.
    Status status() const;

    // Of the link's thread, for what else shall happen there. Who gives it something to do ends that before the link.
    boost::asio::io_context& loop();

    struct State;

private:
    std::unique_ptr<State> state_;
};

}  // namespace qz
