// Sessions over the local network: what joins requests, dials and the listener to seats.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "channel/service/host_cmd.h"
#include "lan/dial.h"
#include "lan/door.h"
#include "lan/listener.h"

namespace qz::host {

struct Host;

struct LanMode {
    LanMode(Loop& loop, const DeviceKey& key, const platform::Path& state_dir)
        : events(loop), door(loop, key, state_dir) {}

    lan::ListenerRules rules;
    lan::LanEvents events;
    std::uint16_t port = 0;                    // that this PC listens on
    std::uint16_t taken_port = 0;              // that it was last refused, until one opens
    std::optional<lan::LanListener> listener;  // none while the port is taken
    lan::LanDoor door;

    struct Dial {
        lan::LanDial dial;
        std::optional<std::uint8_t> mode;  // screen to ask for in the session
    };
    std::vector<Dial> dials;  // of this PC, not answered yet
    // Ends them, and those whose address is still being looked up.
    void cancel_dials() { dials.clear(), ++cancelled; }
    unsigned cancelled = 0;
};

// As the owner of this PC has set it.
void start_lan(Host& host);
// Listens on `port` from now on. False, and everything stays as it was, when another program has it.
bool open_lan_listener(Host& host, std::uint16_t port);

// What the listener and the dials report.
void on_lan_event(Host& host, lan::LanEvent event);

// Looks up the PC at an address or name and dials it, for the specialist here. With a mode, other dials go on beside
// this one.
void connect_lan(Host& host, std::string target, std::optional<std::uint8_t> mode,
                 std::shared_ptr<LocalAttempt> attempt);
// Ends the dial of a session; false when there is none. The other PC is not told.
bool retire_dial(Host& host, std::string_view session);

bool lan_sessions(const Host& host);  // whether there are any
// Keeps the sessions alive, and closes those whose peer has gone silent. For a clock of 500 ms.
void keep_lan_sessions(Host& host);

}  // namespace qz::host
