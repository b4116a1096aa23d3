#include "host/commands/own_hand.h"

#include "base/one_of.h"
#include "host/commands/commands.h"
#include "host/commands/settings.h"

namespace qz::host {

namespace {

bool gives_more(std::uint32_t then, std::uint32_t now) {
    using namespace proto::policy;
    for (auto action = Action::view; action <= Action::sound; action = Action(std::uint8_t(action) + 1))
        if (allows(then, action) && !allows(now, action)) return true;
    return then & ~now & (tunnels | network_tunnels);
}

struct Widens {
    const Host& host;
    const platform::Path& folder = host.cfg.state_dir;

    template <class T>
    bool operator()(const T& wish) const {
        if constexpr (requires { wish.allow; })
            return wish.allow;
        else if constexpr (requires { changed_rights(0, wish); }) {
            const auto now = access_profile(folder);
            return gives_more(changed_rights(now, wish), now);
        } else {
            static_assert(
                !SettingCommand<T> || one_of<T, command::SetLanPort, command::SetSoundCapture, command::SetAutoUpdate>,
                "does this setting give anybody more?");
            return false;
        }
    }
    bool operator()(const command::SetAccessPassword&) const { return true; }
    bool operator()(const command::SetAccessFactor&) const { return true; }
    bool operator()(const command::AccessReset&) const { return true; }
    bool operator()(const command::SetAllowedDevices&) const { return true; }
    bool operator()(const command::SetLanAllow&) const { return true; }
    // Each mode lets in fewer than the one before.
    bool operator()(const command::SetAccessMode& wish) const { return wish.mode < access_mode(folder); }
    bool operator()(const command::SetLanOnly& wish) const { return !wish.on; }
    bool operator()(const command::SetLanDirect& wish) const { return wish.on; }
    bool operator()(const command::SetLanDiscovery& wish) const { return wish.on; }
    bool operator()(const command::SetFilesReceive& wish) const { return wish.on; }
    bool operator()(const command::SetFileLimit& wish) const {
        return std::uint64_t(wish.megabytes) << 20 > host.file_limit;
    }
    bool operator()(const command::SetLockOnEnd& wish) const { return !wish.on; }
    bool operator()(const command::SetIdleLimit& wish) const {
        const auto now = idle_limit(folder);
        return now && (!wish.minutes || wish.minutes > now);
    }
};

}  // namespace

bool widens(const Host& host, const ClientCommand& command) { return std::visit(Widens{host}, command); }

bool guest_acts(const Host& host) {
    return (host.guest_acted && elapsed(*host.guest_acted) < click_lasts) ||
           std::ranges::any_of(host.seats.incoming,
                               [](const Seat& seat) { return !seat.guest.by_password && seat.held.any(); });
}

}  // namespace qz::host
