#include "desktop/link/settings_transfer.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <boost/pfr/core.hpp>
#include <condition_variable>
#include <cstdio>
#include <fstream>
#include <mutex>

#include "base/text.h"
#include "channel/program/service_link.h"
#include "desktop/link/window_events.h"
#include "desktop/profile/autorun.h"
#include "desktop/profile/master_password.h"
#include "diag/log.h"
#include "platform/errors.h"
#include "platform/identity.h"
#include "proto/policy.h"
#include "state/file_limits.h"
#include "text/text.h"

namespace qz::desktop {
namespace {

namespace policy = proto::policy;

constexpr auto answer_limit = 10s;
constexpr std::uint64_t megabyte = 1 << 20;

std::uint64_t bytes_of(std::uint16_t megabytes) { return megabytes * megabyte; }
std::uint16_t megabytes_of(std::uint64_t bytes) {
    const auto offered = std::ranges::find(file_limits, bytes, bytes_of);
    return offered == file_limits.end() ? 0 : *offered;
}

// What the rights of password access become. Those that no file knows stay.
std::uint32_t merged_rights(const FileSettings& settings, std::uint32_t now) {
    const auto known = settings_of({.password_rights = now}, false);
    const auto rights = settings.password_rights.value_or(*known.password_rights);
    const auto direction = settings.file_direction.value_or(*known.file_direction);
    const auto clipboard = settings.clipboard.value_or(*known.clipboard);
    const auto tunnels = settings.tunnel.value_or(*known.tunnel);
    constexpr std::uint32_t in_files = 2 * policy::network_tunnels - 1;
    return (now & ~in_files) | (rights.view ? policy::view : 0) | (rights.input ? policy::control : 0) |
           rights_of(policy::choice::FileDirection(direction)) | rights_of(policy::choice::ClipboardPolicy(clipboard)) |
           rights_of(policy::choice::TunnelPolicy(tunnels));
}

// A conversation with the service about nothing but its settings.
class Exchange {
public:
    explicit Exchange(Endpoint endpoint) { link_.connect(std::move(endpoint)); }

    void send(ClientCommand command) { link_.send(std::move(command)); }
    const WindowState& state() const { return state_; }

    // Waits until `done` says so, which sees each event once it is in the state. Fails when the conversation ends, when
    // the time is up, and when `done` does.
    Result<> until(const std::function<Result<bool>(const ServiceEvent&)>& done, const char* ended, const char* late) {
        const auto end = std::chrono::steady_clock::now() + answer_limit;
        for (;;) {
            const auto status = link_.status();
            Result<bool> over = false;
            for (const ServiceEvent& event : link_.take_events()) {
                std::visit(events_, event);
                if (over = done(event); !over) return fail(over.error());
            }
            if (*over) return {};
            if (status.phase == ServiceLink::Status::closed) return fail(ended);
            std::unique_lock lock(gate_);
            if (!news_came_.wait_until(lock, end, [&] { return news_; })) return fail(late);
            news_ = false;
        }
    }

private:
    WindowState state_;
    WindowEvents events_{state_};
    std::mutex gate_;
    std::condition_variable news_came_;
    bool news_ = false;
    ServiceLink link_{[this] {
        const std::lock_guard lock(gate_);
        news_ = true;
        news_came_.notify_one();
    }};
};

Result<> learn(Exchange& exchange) {
    bool greeted = false, sessions = false, limit = false;
    return exchange.until(
        [&](const ServiceEvent& event) -> Result<bool> {
            if (std::holds_alternative<event::Denied>(event)) return fail("служба не приняла программу");
            if (std::holds_alternative<event::Ready>(event) && !std::exchange(greeted, true))
                exchange.send(command::FileLimitGet{});
            if (std::holds_alternative<event::LiveSessions>(event)) sessions = greeted;  // the settings come before it
            if (const auto* told = std::get_if<event::FileLimit>(&event)) {
                if (told->error) return fail(*told->error);
                limit = true;
            }
            return sessions && limit;
        },
        "Служба Q-Zandrel не запущена", "служба не ответила вовремя");
}

void print(std::FILE* output, std::string_view line) {
    std::fputs(fmt::format("{}\n", line).c_str(), output);
    diag("настройки из командной строки: {}", line);
}
int refuse(int code, std::string_view reason) {
    print(stderr, text::tr_message(reason));
    return code;
}

}  // namespace

Result<> save_settings(const platform::Path& file, const FileSettings& settings) {
    std::ofstream output(file, std::ios::binary);
    output << write_settings(settings);
    output.close();
    if (!output) return platform::os_failure();
    return {};
}

FileSettings settings_of(const WindowState& state, bool autorun) {
    const auto rights = state.password_rights;
    return {.access_mode = FileSettings::Access(std::min<std::uint8_t>(state.access_mode, 2)),
            .password_rights = {{(rights & policy::view) != 0, (rights & policy::control) != 0}},
            .file_direction = FileSettings::Files(policy::choice::files_in(rights)),
            .clipboard = FileSettings::Clipboard(policy::choice::clipboard_in(rights)),
            .files_receive = state.files_receive,
            .file_limit_mb = megabytes_of(state.file_limit.value_or(bytes_of(2048))),
            .idle_minutes = state.idle_minutes,
            .lan_only = state.lan_only,
            .lan_discovery = state.lan_discovery,
            .lan_direct = state.lan_direct,
            .lan_port = state.lan_port,
            .tunnel = FileSettings::Tunnels(policy::choice::tunnels_in(rights)),
            .allowed = state.allowed_devices,
            .lan_allow = state.lan_allow,
            .lock_on_end = state.lock_on_end,
            .autorun = autorun};
}

FileSettings missing(const WindowState& state, const FileSettings& settings) {
    const auto now = settings_of(state, settings.autorun.value_or(false));
    FileSettings missing = settings;
    boost::pfr::for_each_field(missing, [&](auto& setting, auto i) {
        if (setting == boost::pfr::get<i>(now)) setting.reset();
    });
    if (settings.file_limit_mb && state.file_limit != bytes_of(*settings.file_limit_mb))
        missing.file_limit_mb = settings.file_limit_mb;
    return missing;
}

Result<std::vector<ClientCommand>> commands_for(const FileSettings& settings, const WindowState& state) {
    std::vector<ClientCommand> commands;
    const auto tell = [&](auto command) { commands.emplace_back(std::move(command)); };
    const auto rights = merged_rights(settings, state.password_rights);
    if (settings.access_mode) tell(command::SetAccessMode{std::uint8_t(*settings.access_mode)});
    if (settings.password_rights || settings.file_direction || settings.clipboard) {
        // The service reads a mask without any of them as all four.
        if (!(rights & (policy::view | policy::control | policy::files | policy::clipboard)))
            return fail(no_right_left);
        tell(command::SetPasswordRights{rights});
        tell(command::SetFilePolicy{policy::choice::files_in(rights), policy::choice::clipboard_in(rights)});
    }
    if (settings.tunnel) tell(command::SetTunnelPolicy{std::uint8_t(*settings.tunnel)});
    if (settings.files_receive) tell(command::SetFilesReceive{*settings.files_receive});
    if (settings.file_limit_mb) tell(command::SetFileLimit{*settings.file_limit_mb});
    if (settings.idle_minutes) tell(command::SetIdleLimit{*settings.idle_minutes});
    if (settings.lan_only) tell(command::SetLanOnly{*settings.lan_only});
    if (settings.lan_discovery) tell(command::SetLanDiscovery{*settings.lan_discovery});
    if (settings.lan_direct) tell(command::SetLanDirect{*settings.lan_direct});
    if (settings.lan_port) tell(command::SetLanPort{*settings.lan_port});
    if (settings.allowed) tell(command::SetAllowedDevices{*settings.allowed});
    if (settings.lan_allow) tell(command::SetLanAllow{*settings.lan_allow});
    if (settings.lock_on_end) tell(command::SetLockOnEnd{*settings.lock_on_end});
    return commands;
}

Result<WindowState> ask_for_settings(const Endpoint& service) {
    Exchange exchange(service);
    if (const auto learned = learn(exchange); !learned) return fail(learned.error());
    return exchange.state();
}

Result<> apply_settings(const Endpoint& service, const FileSettings& settings) {
    Exchange exchange(service);
    if (const auto learned = learn(exchange); !learned) return fail(learned.error());
    auto commands = commands_for(settings, exchange.state());
    if (!commands) return fail(commands.error());
    std::size_t unanswered = commands->size();
    if (!unanswered) return {};
    for (ClientCommand& command : *commands) exchange.send(std::move(command));
    constexpr auto late = "служба не ответила вовремя";
    const auto applied = exchange.until(
        [&](const ServiceEvent& event) -> Result<bool> {
            const auto* outcome = std::get_if<event::Outcome>(&event);
            if (!outcome) return false;
            if (outcome->error) return fail(text::format("служба отказала: {}", text::tr_message(*outcome->error)));
            return --unanswered == 0;
        },
        "связь со службой оборвалась", late);
    if (!applied && applied.error().text == late)
        return fail(text::format("служба не подтвердила: {}",
                                 fmt::to_string(fmt::join(describe(missing(exchange.state(), settings)), "; "))));
    return applied;
}

int export_settings(const platform::Path& file) {
    const auto service = resolve_endpoint();
    if (!service) return refuse(1, service.error().text);
    const auto state = ask_for_settings(*service);
    if (!state) return refuse(1, state.error().text);
    if (const auto written = save_settings(file, settings_of(*state, autorun_on())); !written)
        return refuse(2, text::format("Файл не записан: {}", text::tr_message(written.error().text)));
    print(stdout, text::format("Настройки сохранены в {}", file.native()));
    return 0;
}

int import_settings(const platform::Path& file) {
    const auto service = resolve_endpoint();
    if (!service) return refuse(1, service.error().text);
    const auto settings = read_settings(file);
    if (!settings) {
        for (const auto& problem : settings.error()) print(stderr, text::format("Файл не принят: {}", problem));
        return 2;
    }
    if (has_master_password() && !platform::is_administrator())
        return refuse(3,
                      "На этом ПК задан мастер-пароль настроек: импорт из командной строки — только от имени "
                      "администратора");
    if (const auto applied = apply_settings(*service, *settings); !applied) return refuse(1, applied.error().text);
    const auto lines = describe(*settings);
    for (const auto& line : lines) print(stdout, line);
    if (settings->autorun)
        if (const auto set = set_autorun(*settings->autorun); !set) return refuse(1, set.error().text);
    print(stdout, text::format("Применено настроек: {}", lines.size()));
    return 0;
}

}  // namespace qz::desktop
