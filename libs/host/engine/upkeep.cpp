#include "host/engine/upkeep.h"

#include "base/beat.h"
#include "host/commands/hang_up.h"
#include "host/commands/network.h"
#include "host/commands/tunnels.h"
#include "host/commands/window.h"
#include "host/engine/resumes.h"
#include "host/engine/server.h"
#include "host/sessions/access.h"
#include "host/sessions/chat.h"
#include "host/sessions/ends.h"
#include "host/sessions/hands.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/linked_keys.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/session_lists.h"
#include "host/sessions/traffic.h"
#include "host/sessions/video_in.h"
#include "host/sessions/watchers.h"

namespace qz::host {

namespace {

constexpr auto period = 500ms;

struct Duty {
    void (*run)(Host&);
    unsigned every = 1, first = 0;  // periods
};

template <void (*duty)(Host&, Seat&)>
void for_all(Host& host) {
    host.seats.each([&](Seat& seat) { duty(host, seat); });
}

constexpr Duty duties[] = {
    {exchange_link_keys},
    {report_lost_paths},
    {for_all<chat_retry>},
    {follow_screen},
    {open_missing_window},
    {expire_requests},
    {tell_changed_monitors},
    {for_all<publish_monitors>, 10, 5},
    {for_all<ask_for_first_picture>},
    {log_traffic, 10},
    {look_after_server},
    {call_missing_server, 20, 4},
    {let_go_of_unattended_pcs},
    {close_calls_without_key},
    {close_idle_sessions},
    {close_unproven_sessions},
    {close_stranded_sessions},
    {follow_addresses, 40, 39},
    {keep_lan_sessions},
    {drop_closed},
    {end_forwards},
    {follow_port_setting, 20, 19},
    {tell_counts},
    {for_all<announce_code>},
    {tell_live_sessions},
    {tell_end_of_recording},
    {keep_action_logs},
    {lock_after_last_session},
    {tell_that_nobody_sees},
    {follow_dismissal},
    {try_resume},
};

}  // namespace

Task<> keep_up(Host& host) {
    for (unsigned passes = 0;; ++passes, co_await pause_for(till_beat(period)))
        for (const auto& duty : duties)
            if (passes % duty.every == duty.first) duty.run(host);
}

}  // namespace qz::host
