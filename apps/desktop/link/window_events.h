// What each event of the service changes in the window's state.
#pragma once
#include "base/one_of.h"
#include "channel/events.h"
#include "desktop/link/window_state.h"

namespace qz::desktop {

inline constexpr auto answered_within = 60s;           // else a request is declined
inline constexpr auto code_comes_within = 3s;          // else after the answer
inline constexpr auto code_compared_within = 60s;      // then it stands with the session's other facts
inline constexpr auto terminal_answered_within = 30s;  // the service waits no longer

// What only his program shows.
template <class News>
constexpr bool for_the_specialist =
    one_of<News, event::AccountProfile, event::AddressBook, event::AddressBookGrouped, event::AddressRows,
           event::AttemptState, event::BookError, event::CursorShape, event::Denied, event::Diagnostics,
           event::DiskList, event::Frame, event::FrameAlt, event::FrameDelta, event::FrameInRing, event::FrameRing,
           event::HostInfo, event::Invitation, event::Journal, event::LanCard, event::LanHosts, event::Monitors,
           event::NodeOffer, event::OrgInfo, event::OrgSignedOut, event::PeerPong, event::Pong, event::Retired41,
           event::SafeModeConfirmed, event::SeatStatus, event::SessionClosed, event::Sound, event::TerminalOutput,
           event::TextList, event::Tunnels, event::WindowFrame>;

class WindowEvents {
public:
    explicit WindowEvents(WindowState& state) : state_(state) {}

    void note(std::string line);  // in the log, which never repeats its newest line
    void end_of_conversation();
    void missed(const Request& request);

    // The person has answered: the question goes, and comes back when the service refuses the answer.
    void answered(const std::string& request);
    void answered_terminal(bool allowed);

    void operator()(const event::Ready& news);
    void operator()(const event::Notice& news);
    void operator()(const event::Outcome& news);
    void operator()(const event::StatusLine& news);
    void operator()(const event::LinkState& news);
    void operator()(const event::UpdateNotice& news);

    void operator()(const event::ConsentRequest& news);
    void operator()(const event::WaitingRequests& news);
    void operator()(const event::LiveSessions& news);
    void operator()(const event::IncomingSessions& news);
    void operator()(const event::SpecialistName& news);
    void operator()(const event::Scoped& news);
    void operator()(const event::CheckCode& news);
    void operator()(const event::TerminalAsk& news);
    void operator()(const event::Chat& news);
    void operator()(const event::ChatHistory& news);
    void operator()(const event::FileProgress& news);

    // Echoes of the settings
    void operator()(const event::AccessMode& news) { state_.access_mode = news.mode; }
    void operator()(const event::PasswordRights& news) { state_.password_rights = news.mask; }
    void operator()(const event::AllowedDevices& news) { state_.allowed_devices = news.entries; }
    void operator()(const event::IdleLimit& news) { state_.idle_minutes = news.minutes; }
    void operator()(const event::LockOnEnd& news) { state_.lock_on_end = news.on; }
    void operator()(const event::FilesReceive& news) { state_.files_receive = news.on; }
    void operator()(const event::FilePolicy& news) {
        state_.file_direction = news.direction;
        state_.clipboard = news.clipboard;
    }
    void operator()(const event::FileLimit& news) { state_.file_limit = news.limit; }
    void operator()(const event::TunnelPolicy& news) { state_.tunnel_policy = news.policy; }
    void operator()(const event::SoundCapture& news) { state_.sound_device = news.device; }
    void operator()(const event::AutoUpdate& news) {
        state_.auto_update = news.on;
        state_.auto_update_problem = news.error;
    }
    void operator()(const event::LanOnly& news) { state_.lan_only = news.on; }
    void operator()(const event::LanDiscovery& news) { state_.lan_discovery = news.on; }
    void operator()(const event::LanDirect& news) { state_.lan_direct = news.on; }
    void operator()(const event::LanPort& news) { state_.lan_port = news.port; }
    void operator()(const event::LanAllow& news) { state_.lan_allow = news.subnets; }

    template <class News>
    void operator()(const News&) {
        static_assert(for_the_specialist<News>, "what does the window show of this?");
    }

private:
    void say(std::string text, bool problem = false);
    void began(std::string_view seconds_ago);
    void forget_what_goes_on();  // in sessions
    void ask_again();
    void keep_code(const std::string& session, const std::string& digits);

    WindowState& state_;
    std::string noted_;
    std::uint64_t chat_lines_ = 0;
    bool greeted_ = false;           // in this conversation
    std::size_t cut_off_ = 0;        // wishes of earlier ones
    bool left_ = false;              // a session ended, and the service hasn't said so yet
    bool names_sessions_ = false;    // the service, with their check codes; an older one doesn't
    std::vector<Request> answered_;  // that the service may not have taken yet
    std::optional<TerminalQuestion> answered_terminal_;
    std::vector<event::IncomingSessionInfo> details_;  // of sessions, also of some that don't run yet
};

}  // namespace qz::desktop
