// Keeps the window in touch with the service: sees to it that the service runs, talks to it, and begins again by itself
// when the conversation ends. One thread of its own does all that; everything here may be called from any other thread
// and never waits.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "channel/commands.h"
#include "desktop/link/window_state.h"

namespace qz::desktop {

class WindowLink {
public:
    explicit WindowLink(std::function<void()> changed);  // called after each change, on the thread that made it
    ~WindowLink();

    WindowState state() const;  // a copy

    void send(ClientCommand command);  // without a link it waits for the next one, and is sent once
    // The number of the wish, by which the state knows its outcome; 0: it was not and will not be sent.
    std::size_t send_if_linked(ClientCommand command);

    // Answers a specialist, with a level or with chosen rights. The request leaves the list once the link has the
    // answer; false: there is no link, or the request has gone. The question for commands likewise.
    bool answer(command::ConsentAnswer answer);
    bool answer(command::ConsentMask answer);
    bool answer(command::TerminalConsent answer);

    void look_now();  // ends a pause; makes sure that the service runs

    // What only the window does.
    void chat_seen();
    void missed_seen();
    void hide_session_ended();

private:
    struct Keeper;
    std::unique_ptr<Keeper> keeper_;
};

}  // namespace qz::desktop
