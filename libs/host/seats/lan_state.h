// What this PC does in the local network.
#pragma once
#include <map>
#include <optional>
#include <vector>

#include "lan/addresses.h"
#include "lan/dial.h"
#include "lan/door.h"
#include "lan/listener.h"
#include "lan/trust.h"

namespace qz::host {

struct LanState {
    LanState(Loop& loop, const DeviceKey& key, const platform::Path& state_dir)
        : events(loop), door(loop, key, state_dir) {}

    lan::ListenerRules rules;
    lan::LanEvents events;
    std::uint16_t port = 0;                    // that this PC listens on
    std::uint16_t taken_port = 0;              // that it was last refused, until one opens
    std::optional<lan::LanListener> listener;  // none while the port is taken
    lan::LanDoor door;
    std::vector<std::string> addresses = lan::local_addrs();  // of this PC, as its programs know them

    struct Dial {
        lan::LanDial dial;
        std::optional<std::uint8_t> screen;  // screen to ask for in the session
        std::uint32_t user;                  // whose session it will be (Seat::user)
    };
    std::vector<Dial> dials;                      // of this PC, not answered yet
    std::map<std::uint32_t, unsigned> cancelled;  // how often, for each user

    // The device had a session with this PC: its requests don't compete with those of strangers.
    void note_known(const std::string& address, const proto::PublicKey& device) {
        note_address(address);
        rules.devices.insert(lan::device_fingerprint(device));
    }
    bool knows(const proto::PublicKey& device) const { return rules.devices.contains(lan::device_fingerprint(device)); }
    void note_address(const std::string& address) {
        boost::system::error_code none;
        if (const auto known = asio::ip::make_address(address, none); !none) rules.known.insert(known);
    }
};

}  // namespace qz::host
