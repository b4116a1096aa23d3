// The access password and the second-factor code of this PC.
#include "base/text.h"
#include "channel/sentences.h"
#include "diag/log.h"
#include "host/commands/commands.h"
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
std::string fault_of(const SecretText& text, std::size_t shortest, std::string_view too_short,
                     std::string_view too_long) {
    if (!longer_than(text.reveal(), shortest - 1)) return fmt::format("{} {} символов", too_short, shortest);
    if (longer_than(text.reveal(), longest)) return fmt::format("{} {} символов", too_long, longest);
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

Task<> store(Host& host, const HostCmd&, command::SetAccessPassword& wish) {
    if (const auto fault =
            fault_of(wish.password, shortest_password, sentence::password_short, sentence::password_long);
        !fault.empty()) {
        notify(host, fault);
        co_return;
    }
    auto hash = co_await keep(host, "access.hash", std::move(wish.password));
    if (!hash) {
        notify(host, sentence::password_not_kept);
        co_return;
    }
    co_await use_password(host, std::move(*hash));
    diag("пароль доступа задан из окна");
    notify(host, sentence::password_kept);
}

Task<> store(Host& host, const HostCmd&, command::AccessReset&) {
    if (!co_await forget(host, "access.hash")) {
        notify(host, sentence::password_not_gone);
        co_return;
    }
    turn_out_if(host, [](const Seat&) { return true; });
    host.tell_server(proto::wire::AccessReset{});
    co_await use_password(host, std::nullopt);
    diag("пароль доступа сброшен из окна");
    greet_again(host);
    notify(host, "Пароль доступа сброшен. Вход по нему закрыт.");
}

Task<> store(Host& host, const HostCmd&, command::SetAccessFactor& wish) {
    constexpr auto not_kept = sentence::code_not_kept;
    if (wish.code.empty()) {
        const bool gone = co_await forget(host, "access.factor");
        if (gone) host.factor_hash.reset();
        for (auto& seat : host.seats.incoming)  // who has shown the password owes nothing more
            if (gone && seat.guest.stage == Guest::owes_code) let_in_by_password(host, seat);
        notify(host, gone ? "Код доступа снят" : not_kept);
        co_return;
    }
    if (const auto fault = fault_of(wish.code, shortest_code, sentence::code_short, sentence::code_long);
        !fault.empty()) {
        notify(host, fault);
        co_return;
    }
    auto hash = co_await keep(host, "access.factor", std::move(wish.code));
    if (!hash) {
        notify(host, not_kept);
        co_return;
    }
    host.factor_hash = std::move(*hash);
    notify(host, sentence::code_kept);
}

}  // namespace qz::host
