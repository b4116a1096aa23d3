#include "host/commands/settings.h"

#include <fmt/ranges.h>

#include "base/text.h"
#include "host/commands/commands.h"
#include "host/seats/action_log.h"
#include "host/sessions/access.h"
#include "host/sessions/notices.h"
#include "host/sessions/seat_files.h"
#include "lan/trust.h"
#include "proto/policy.h"
#include "state/file_limits.h"
#include "state/policies.h"

namespace qz::host {

namespace {

using namespace proto::policy;
using settings::Setting;

constexpr std::size_t longest_list = 65536;  // that is read from a file
constexpr std::uint32_t tunnel_rights = tunnels | network_tunnels;
constexpr std::uint32_t data_rights = files | no_files_in | no_files_out | clipboard | no_clipboard_files;

Task<Result<>> write(Host& host, const Setting& setting, std::string text) {
    return host.pool.run([folder = host.cfg.state_dir, &setting, text = std::move(text)] {
        return settings::write(folder, setting, text);
    });
}

// The rights with this choice, once they are kept and hold.
template <class Choice>
Task<std::optional<std::uint32_t>> keep_rights(Host& host, Choice choice) {
    const auto rights = changed_rights(access_profile(host.cfg.state_dir), choice);
    if (!co_await keep(host, settings::access_profile, std::to_string(rights))) co_return std::nullopt;
    narrow_rights(host);
    fanout(host.programs, event::PasswordRights{rights});
    fanout(host.programs, file_policy(rights));
    co_return rights;
}

// What the file says afterwards counts, whether the new value could be written or not.
Task<> settle_file_limit(Host& host, std::shared_ptr<Program> program, std::optional<std::uint16_t> megabytes) {
    std::optional<std::string> error;
    if (megabytes) {
        if (!std::ranges::count(file_limits, *megabytes)) {
            error = "Недопустимая политика размера файла";
        } else {
            const auto text = *megabytes == 0 ? "deny" : *megabytes == 2048 ? "legacy" : std::to_string(*megabytes);
            if (const auto kept = co_await write(host, settings::file_limit, text); !kept)
                error = fmt::format("Предел файла не сохранился: {}", kept.error().text);
        }
    }
    refresh_file_limit(host);
    program->send(event::FileLimit{host.file_limit, std::move(error)});
}

}  // namespace

event::FilePolicy file_policy(std::uint32_t rights) { return {choice::files_in(rights), choice::clipboard_in(rights)}; }
event::TunnelPolicy tunnel_policy(std::uint32_t rights) { return {choice::tunnels_in(rights)}; }

std::uint32_t changed_rights(std::uint32_t now, const command::SetPasswordRights& wish) {
    return (sound_choice(wish.mask) & ~tunnel_rights) | (now & tunnel_rights);
}
std::uint32_t changed_rights(std::uint32_t now, const command::SetFilePolicy& wish) {
    return (now & ~data_rights) | choice::rights_of(choice::FileDirection(wish.direction)) |
           choice::rights_of(choice::ClipboardPolicy(wish.clipboard));
}
std::uint32_t changed_rights(std::uint32_t now, const command::SetTunnelPolicy& wish) {
    return (now & ~tunnel_rights) | choice::rights_of(choice::TunnelPolicy(wish.policy));
}

Task<bool> keep(Host& host, const Setting& setting, std::string text, std::string_view failure) {
    const bool kept = (co_await write(host, setting, std::move(text))).has_value();
    if (!kept) notify(host, failure);
    co_return kept;
}

event::LanAllow lan_allow_list(const std::vector<lan_allow::Cidr>& subnets) {
    event::LanAllow list;
    for (const auto& subnet : subnets)
        list.subnets.push_back(fmt::format("{}/{}", subnet.address.to_string(), subnet.prefix));
    return list;
}

Task<> store(Host& host, const HostCmd&, command::SetAccessMode& wish) {
    const auto mode = std::min<std::uint8_t>(wish.mode, choice::password_only);
    if (!co_await keep(host, settings::access_mode, std::to_string(mode))) co_return;
    fanout(host.programs, event::AccessMode{mode});
    constexpr const char* meaning[]{"спрашивать всегда", "спрашивать при открытом окне"};
    tell(host, mode == choice::password_only ? "Вход без пароля выключен"
                                             : fmt::format("Вход без пароля: {}", meaning[mode]));
}

Task<> store(Host& host, const HostCmd&, command::SetPasswordRights& wish) {
    if (const auto rights = co_await keep_rights(host, wish))
        tell(host, fmt::format("Доступ по паролю: {}", *rights & control ? "полный" : "только просмотр"));
}

Task<> store(Host& host, const HostCmd&, command::SetFilePolicy& wish) {
    if (const auto rights = co_await keep_rights(host, wish))
        tell(host, fmt::format("Политика данных: {}", actions::describe_flags(*rights)));
}

Task<> store(Host& host, const HostCmd&, command::SetTunnelPolicy& wish) {
    const auto rights = co_await keep_rights(host, wish);
    if (!rights) co_return;
    const auto policy = tunnel_policy(*rights);
    fanout(host.programs, policy);
    constexpr const char* meaning[]{"Туннели на этом ПК запрещены", "Туннели разрешены только к этому ПК",
                                    "Туннели разрешены к этому ПК и частным сетям"};
    tell(host, meaning[policy.policy]);
}

Task<> store(Host& host, const HostCmd&, command::SetAllowedDevices& wish) {
    constexpr auto not_kept = sentence::devices_not_kept;
    std::vector<std::string> keys;
    bool has_entries = false;
    for (const auto& entry : wish.entries) {
        if (!trim(entry).empty()) has_entries = true;
        if (auto key = acl_key(entry); !key.empty()) keys.push_back(std::move(key));
    }
    auto text = fmt::format("{}", fmt::join(keys, "\n"));
    // An empty list would let everybody in, and one that is too long to be read again nobody.
    if ((has_entries && keys.empty()) || text.size() > longest_list) {
        notify(host, not_kept);
        co_return;
    }
    if (!co_await keep(host, settings::allowed_devices, std::move(text), not_kept)) co_return;
    turn_out_if(host, [&](const Seat& seat) {
        return !acl_allows(keys, seat.lan ? lan::device_fingerprint(seat.lan->peer_key) : seat.guest.specialist);
    });
    fanout(host.programs, event::AllowedDevices{std::move(keys)});
    tell(host, "Список разрешённых сохранён");
}

Task<> store(Host& host, const HostCmd&, command::SetLanAllow& wish) {
    auto subnets = lan_allow::parse_lines(wish.subnets);
    if (!subnets) {
        notify(host, fmt::format(sentence::bad_subnet, subnets.error().text));
        co_return;
    }
    const auto list = lan_allow_list(*subnets);
    const auto text = fmt::format("{}", fmt::join(list.subnets, "\n"));
    if (!co_await keep(host, settings::allowed_subnets, text, sentence::subnets_not_kept)) co_return;
    host.lan.rules.allowed = std::move(*subnets);
    turn_out_if(host, [&allowed = host.lan.rules.allowed](const Seat& seat) {
        return seat.lan && !lan_allow::allows(allowed, seat.lan->peer.address());
    });
    fanout(host.programs, list);
    tell(host, "Список подсетей сохранён");
}

// Peers feel the change of both at once, whatever the host waits for.
void run(Host& host, const HostCmd&, command::SetFilesReceive& wish) {
    host.files_allowed = wish.on;
    host.keep([on = wish.on](Host& host) -> Task<> {
        const bool kept = co_await keep(host, settings::files_allowed, on ? "1" : "0");
        fanout(host.programs, event::FilesReceive{on});
        if (kept) tell(host, on ? "Файлы разрешены" : "Файлы запрещены");
    });
}
void run(Host& host, const HostCmd& from, command::SetFileLimit& wish) {
    host.tasks.spawn("file limit", settle_file_limit(host, from.program, wish.megabytes));
}
void run(Host& host, const HostCmd& from, command::FileLimitGet&) {
    host.tasks.spawn("file limit", settle_file_limit(host, from.program, {}));
}

Task<> store(Host& host, const HostCmd& from, command::SetAutoUpdate& wish) {
    const auto kept = co_await write(host, settings::auto_update, wish.on ? "1" : "0");
    const event::AutoUpdate state{auto_update(host.cfg.state_dir),
                                  kept ? std::nullopt : std::optional(kept.error().text)};
    from.program->send(state);
    fanout(host.programs, state);
}
void run(Host& host, const HostCmd& from, command::AutoUpdateGet&) {
    from.program->send(event::AutoUpdate{auto_update(host.cfg.state_dir), {}});
}

Task<> store(Host& host, const HostCmd&, command::SetIdleLimit& wish) {
    if (!co_await keep(host, settings::idle_limit, std::to_string(wish.minutes))) co_return;
    fanout(host.programs, event::IdleLimit{wish.minutes});
    tell(host, wish.minutes ? fmt::format("Сеанс закроется через {} мин бездействия", wish.minutes)
                            : "Предел бездействия выключен");
}

Task<> store(Host& host, const HostCmd&, command::SetLockOnEnd& wish) {
    if (!co_await keep(host, settings::lock_on_end, wish.on ? "1" : "0")) co_return;
    fanout(host.programs, event::LockOnEnd{wish.on});
    tell(host, wish.on ? "ПК заблокируется после последнего сеанса" : "Блокировка после сеанса выключена");
}

}  // namespace qz::host
