#include "host/commands/settings.h"

#include <fmt/ranges.h>

#include "base/text.h"
#include "host/commands/commands.h"
#include "host/seats/action_log.h"
#include "host/sessions/access.h"
#include "host/sessions/notices.h"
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
Task<Result<std::uint32_t>> keep_rights(Host& host, Choice choice) {
    const auto rights = changed_rights(access_profile(host.cfg.state_dir), choice);
    const auto kept = co_await keep(host, settings::access_profile, std::to_string(rights));
    if (!kept) co_return fail(kept.error());
    follow_settings(host);
    fanout(host.programs, event::PasswordRights{rights});
    fanout(host.programs, file_policy(rights));
    co_return rights;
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

std::unexpected<Error> refuse(Host& host, std::string why) {
    notify(host, why);
    return fail(std::move(why));
}

Task<Result<>> keep(Host& host, const Setting& setting, std::string text, std::string failure) {
    if (!co_await write(host, setting, std::move(text))) co_return refuse(host, std::move(failure));
    co_return Result<>();
}

event::LanAllow lan_allow_list(const std::vector<lan_allow::Cidr>& subnets) {
    event::LanAllow list;
    for (const auto& subnet : subnets)
        list.subnets.push_back(fmt::format("{}/{}", subnet.address.to_string(), subnet.prefix));
    return list;
}

Task<Result<>> store(Host& host, const HostCmd&, command::SetAccessMode& wish) {
    const auto mode = std::min<std::uint8_t>(wish.mode, choice::password_only);
    const auto kept = co_await keep(host, settings::access_mode, std::to_string(mode));
    if (!kept) co_return kept;
    fanout(host.programs, event::AccessMode{mode});
    constexpr const char* meaning[]{"спрашивать всегда", "спрашивать при открытом окне"};
    tell(host, mode == choice::password_only ? "Вход без пароля выключен"
                                             : fmt::format("Вход без пароля: {}", meaning[mode]));
    co_return kept;
}

Task<Result<>> store(Host& host, const HostCmd&, command::SetPasswordRights& wish) {
    const auto rights = co_await keep_rights(host, wish);
    if (!rights) co_return fail(rights.error());
    tell(host, fmt::format("Доступ по паролю: {}", *rights & control ? "полный" : "только просмотр"));
    co_return Result<>();
}

Task<Result<>> store(Host& host, const HostCmd&, command::SetFilePolicy& wish) {
    const auto rights = co_await keep_rights(host, wish);
    if (!rights) co_return fail(rights.error());
    tell(host, fmt::format("Политика данных: {}", actions::describe_flags(*rights)));
    co_return Result<>();
}

Task<Result<>> store(Host& host, const HostCmd&, command::SetTunnelPolicy& wish) {
    const auto rights = co_await keep_rights(host, wish);
    if (!rights) co_return fail(rights.error());
    const auto policy = tunnel_policy(*rights);
    fanout(host.programs, policy);
    constexpr const char* meaning[]{"Туннели на этом ПК запрещены", "Туннели разрешены только к этому ПК",
                                    "Туннели разрешены к этому ПК и частным сетям"};
    tell(host, meaning[policy.policy]);
    co_return Result<>();
}

Task<Result<>> store(Host& host, const HostCmd&, command::SetAllowedDevices& wish) {
    constexpr auto not_kept = "Список не сохранился";
    std::vector<std::string> keys;
    bool has_entries = false;
    for (const auto& entry : wish.entries) {
        if (!trim(entry).empty()) has_entries = true;
        if (auto key = acl_key(entry); !key.empty()) keys.push_back(std::move(key));
    }
    auto text = fmt::format("{}", fmt::join(keys, "\n"));
    // An empty list would let everybody in, and one that is too long to be read again nobody.
    if ((has_entries && keys.empty()) || text.size() > longest_list) co_return refuse(host, not_kept);
    const auto kept = co_await keep(host, settings::allowed_devices, std::move(text), not_kept);
    if (!kept) co_return kept;
    turn_out_if(host, [&](const Seat& seat) {
        return !acl_allows(keys, seat.lan ? lan::device_fingerprint(seat.lan->peer_key) : seat.guest.specialist);
    });
    fanout(host.programs, event::AllowedDevices{std::move(keys)});
    tell(host, "Список разрешённых сохранён");
    co_return kept;
}

Task<Result<>> store(Host& host, const HostCmd&, command::SetLanAllow& wish) {
    auto subnets = lan_allow::parse_lines(wish.subnets);
    if (!subnets) co_return refuse(host, fmt::format("Подсеть не разобрана: {}", subnets.error().text));
    const auto list = lan_allow_list(*subnets);
    const auto text = fmt::format("{}", fmt::join(list.subnets, "\n"));
    const auto kept = co_await keep(host, settings::allowed_subnets, text, "Список подсетей не сохранился");
    if (!kept) co_return kept;
    host.lan.rules.allowed = std::move(*subnets);
    turn_out_if(host, [&allowed = host.lan.rules.allowed](const Seat& seat) {
        return seat.lan && !lan_allow::allows(allowed, seat.lan->peer.address());
    });
    fanout(host.programs, list);
    tell(host, "Список подсетей сохранён");
    co_return kept;
}

// Peers feel it at once, whatever the disk does.
void run(Host& host, const HostCmd&, command::SetFilesReceive& wish) { host.files_allowed = wish.on; }
Task<Result<>> store(Host& host, const HostCmd&, command::SetFilesReceive& wish) {
    auto kept = co_await keep(host, settings::files_allowed, wish.on ? "1" : "0");
    fanout(host.programs, event::FilesReceive{wish.on});
    if (kept) tell(host, wish.on ? "Файлы разрешены" : "Файлы запрещены");
    co_return kept;
}

// What the file says afterwards counts, whether the new value could be written or not.
Task<Result<>> store(Host& host, const HostCmd& from, command::SetFileLimit& wish) {
    Result<> kept = fail("Недопустимая политика размера файла");
    if (const auto size = wish.megabytes; std::ranges::count(file_limits, size)) {
        kept = co_await write(host, settings::file_limit,
                              size == 0      ? "deny"
                              : size == 2048 ? "legacy"
                                             : std::to_string(size));
        if (!kept) kept = fail(fmt::format("Предел файла не сохранился: {}", kept.error().text));
    }
    refresh_file_limit(host);
    from.program->send(event::FileLimit{host.file_limit, kept ? std::nullopt : std::optional(kept.error().text)});
    co_return kept;
}
void run(Host& host, const HostCmd& from, command::FileLimitGet&) {
    refresh_file_limit(host);
    from.program->send(event::FileLimit{host.file_limit, {}});
}

Task<Result<>> store(Host& host, const HostCmd& from, command::SetAutoUpdate& wish) {
    const auto kept = co_await write(host, settings::auto_update, wish.on ? "1" : "0");
    const event::AutoUpdate state{auto_update(host.cfg.state_dir),
                                  kept ? std::nullopt : std::optional(kept.error().text)};
    from.program->send(state);
    fanout(host.programs, state);
    co_return kept;
}
void run(Host& host, const HostCmd& from, command::AutoUpdateGet&) {
    from.program->send(event::AutoUpdate{auto_update(host.cfg.state_dir), {}});
}

Task<Result<>> store(Host& host, const HostCmd&, command::SetIdleLimit& wish) {
    const auto kept = co_await keep(host, settings::idle_limit, std::to_string(wish.minutes));
    if (!kept) co_return kept;
    fanout(host.programs, event::IdleLimit{wish.minutes});
    tell(host, wish.minutes ? fmt::format("Сеанс закроется через {} мин бездействия", wish.minutes)
                            : "Предел бездействия выключен");
    co_return kept;
}

Task<Result<>> store(Host& host, const HostCmd&, command::SetLockOnEnd& wish) {
    const auto kept = co_await keep(host, settings::lock_on_end, wish.on ? "1" : "0");
    if (!kept) co_return kept;
    fanout(host.programs, event::LockOnEnd{wish.on});
    tell(host, wish.on ? "ПК заблокируется после последнего сеанса" : "Блокировка после сеанса выключена");
    co_return kept;
}

}  // namespace qz::host
