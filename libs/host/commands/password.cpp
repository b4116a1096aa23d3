// The access password and the second-factor code of this PC.
#include "base/text.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "host/commands/commands.h"
#include "host/commands/settings.h"
#include "host/commands/window.h"
#include "host/sessions/access.h"
#include "host/sessions/notices.h"
#include "platform/files.h"
#include "records/state_files.h"
#include "state/access_password.h"

namespace qz::host {

namespace {

constexpr std::size_t shortest_password = 8, shortest_code = 4, longest = 256;

// What is wrong with a new password or code; empty: nothing.
std::string fault_of(std::string_view what, const SecretText& text, std::size_t shortest) {
    if (!longer_than(text.reveal(), shortest - 1)) return fmt::format("{} короче {} символов", what, shortest);
    if (longer_than(text.reveal(), longest)) return fmt::format("{} длиннее {} символов", what, longest);
    return {};
}

// Keeps the hash of a password or code in the file.
Task<Result<std::string>> keep(Host& host, std::string file, SecretText secret) {
    return host.pool.run([path = host.cfg.state_dir / file, secret = std::move(secret)]() -> Result<std::string> {
        auto hash = hash_access_password(secret.reveal());
        if (!hash) return hash;
        if (auto written = secure_state::write(path, *hash); !written) return fail(written.error());
        return hash;
    });
}

// True once the file is gone.
Task<bool> forget(Host& host, std::string file) {
    return host.pool.run([path = host.cfg.state_dir / file] {
        std::error_code error;
        std::filesystem::remove(path, error);
        return !error;
    });
}

// After a change: what depends on the password, here and at the server.
Task<> use_password(Host& host, std::optional<std::string> hash) {
    host.access_hash = std::move(hash);
    // Whoever owes only the code has shown the old one.
    for (auto& seat : host.seats.incoming)
        if (!seat.over && seat.guest.stage == Guest::owes_code) {
            seat.guest.stage = Guest::owes_password;
            send_control_early(host, seat, proto::control::AccessRefused{false});
        }
    host.lan.door.book.reset();
    host.net.guards.reset();
    host.feed.show_logon_screen(host.access_hash.has_value());
    const auto epoch = co_await host.pool.run([folder = host.cfg.state_dir] {
        bump_password_epoch(folder);
        return password_epoch(folder);
    });
    host.tell_server(proto::wire::Heartbeat2{host.access_hash.has_value(), epoch});
}

}  // namespace

Task<Result<>> store(Host& host, const HostCmd&, command::SetAccessPassword& wish) {
    if (auto fault = fault_of("Пароль", wish.password, shortest_password); !fault.empty())
        co_return refuse(host, std::move(fault));
    auto hash = co_await keep(host, "access.hash", std::move(wish.password));
    if (!hash) co_return refuse(host, "Пароль не сохранился");
    co_await use_password(host, std::move(*hash));
    diag("пароль доступа задан из окна");
    notify(host, sentence::password_kept);
    co_return Result<>();
}

Task<Result<>> store(Host& host, const HostCmd&, command::AccessReset&) {
    if (!co_await forget(host, "access.hash")) co_return refuse(host, "Пароль не стёрся");
    turn_out_if(host, [](const Seat&) { return true; });
    host.tell_server(proto::wire::AccessReset{});
    co_await use_password(host, std::nullopt);
    diag("пароль доступа сброшен из окна");
    greet_again(host);
    notify(host, "Пароль доступа сброшен. Вход по нему закрыт.");
    co_return Result<>();
}

Task<Result<>> store(Host& host, const HostCmd&, command::SetAccessFactor& wish) {
    constexpr auto not_kept = "Код не сохранился";
    if (wish.code.empty()) {
        if (!co_await forget(host, "access.factor")) co_return refuse(host, not_kept);
        host.factor_hash.reset();
        for (auto& seat : host.seats.incoming)  // who has shown the password owes nothing more
            if (seat.guest.stage == Guest::owes_code) let_in_by_password(host, seat);
        notify(host, "Код доступа снят");
        co_return Result<>();
    }
    if (auto fault = fault_of("Код", wish.code, shortest_code); !fault.empty())
        co_return refuse(host, std::move(fault));
    auto hash = co_await keep(host, "access.factor", std::move(wish.code));
    if (!hash) co_return refuse(host, not_kept);
    host.factor_hash = std::move(*hash);
    notify(host, "Код доступа задан. Новые сеансы спрашивают его после пароля.");
    co_return Result<>();
}

}  // namespace qz::host
