// Sessions over the local network: what joins requests, dials and the listener to seats.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "lan/dial.h"
#include "lan/door.h"
#include "lan/listener.h"

namespace qz::host {

struct Host;
struct Seat;

struct LanMode {
    LanMode(Loop& loop, const DeviceKey& key, const platform::Path& state_dir)
        : events(loop), door(loop, key, state_dir) {}

    lan::ListenerRules rules;
    lan::LanEvents events;
    std::uint16_t port = 0;                    // that this PC listens on
    std::optional<lan::LanListener> listener;  // none while the port is taken
    lan::LanDoor door;

    struct Dial {
        lan::LanDial dial;
        std::optional<std::uint8_t> mode;  // screen to ask for in the session
    };
    std::vector<Dial> dials;  // of this PC, not answered yet
};

// Starts listening on the port that is set. A port that is taken is only logged.
void open_lan_listener(Host& host);

// Ends the dial of a session; false when there is none. The other PC is not told.
bool retire_dial(Host& host, std::string_view session);

// The answer to a LAN session that still waits for the person here. A refusal closes it.
void lan_answer(Host& host, Seat& seat, bool allow, std::string_view reason);

}  // namespace qz::host
