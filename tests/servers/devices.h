// The devices that the test servers know.
#pragma once
#include <map>
#include <optional>
#include <string>

#include "base/loop.h"
#include "proto/wire.h"

namespace qz::servers {

using proto::Wire;

struct Device {
    std::string number;  // nine digits
    proto::PublicKey key;
    bool password_set = false;    // by its heartbeats
    std::string specialist_name;  // what it last claimed
    std::optional<proto::HostInfo> facts;
    Instant facts_time;

    // While it is signed in on a control node:
    std::optional<Inbox<Wire>> pushes;
    const void* connection = nullptr;  // which one took the pushes
    std::string ip;

    void tell(Wire message) const {
        if (pushes) pushes->push(std::move(message));
    }
};

class Devices {
public:
    // A key always gets the same number, also from servers that were started anew.
    Device& with_key(const proto::PublicKey& key) {
        auto number = 100'000'000 + load_le<std::uint32_t>(key.data()) % 900'000'000;
        for (;; ++number) {
            auto& device = devices_[std::to_string(number)];
            if (device.number.empty()) device = {.number = std::to_string(number), .key = key};
            if (device.key == key) return device;
        }
    }
    // By its number as people write it.
    Device* find(std::string number) {
        std::erase_if(number, [](char c) { return c < '0' || c > '9'; });
        const auto found = devices_.find(number);
        return found == devices_.end() ? nullptr : &found->second;
    }

private:
    std::map<std::string, Device> devices_;
};

// Answers a request with the overload of `server.on` that takes it; nothing when there is none.
template <class Server>
std::optional<Wire> answer_by(Server& server, Device& device, const Wire& request) {
    return std::visit(
        [&](const auto& message) -> std::optional<Wire> {
            if constexpr (requires { server.on(device, message); })
                return server.on(device, message);
            else
                return std::nullopt;
        },
        request);
}

}  // namespace qz::servers
