#include "host/commands/account.h"

#include "diag/log.h"
#include "host/commands/commands.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/notices.h"
#include "host/sessions/session_lists.h"

namespace qz::host {

namespace {

namespace wire = proto::wire;

using User = std::optional<std::uint32_t>;

// Only the user's own: another's stay until this one is signed in.
Task<> forget_credentials(Host& host, User user) {
    auto& kept = host.account.credentials;
    if (kept && kept->user && kept->user != user) co_return;
    kept.reset();
    const auto cleared = co_await host.pool.run([folder = host.cfg.state_dir] { return org_creds::clear(folder); });
    if (!cleared) diag("креды организации не стёрты: {}", cleared.error().text);
}

void take_profile(Host& host, User user, wire::Profile& profile) {
    host.account.profile = {std::move(profile.display_name), std::move(profile.avatar)};
    fanout_admin(host.programs, user, *host.account.profile);
}

Task<> fetch_profile(Host& host, User user) {
    auto answer = co_await host.server.call(wire::ProfileGet{});
    if (!answer)
        notify_admin(host, user, fmt::format("Не удалось загрузить профиль аккаунта: {}", answer.error().text));
    else if (auto* profile = std::get_if<wire::Profile>(&*answer))
        take_profile(host, user, *profile);
    else
        notify_admin(host, user, "Не удалось загрузить профиль аккаунта. Повторите вход");
}

Task<> refused(Host& host, User user, const std::string& reason, bool silently) {
    if (!silently) {
        notify_admin(host, user, reason);
    } else if (reason == wire::wrong_login) {
        co_await forget_credentials(host, user);
        diag("сохранённый вход в организацию отозван: {}", reason);
    } else {
        diag("тихий вход в организацию отклонён сервером ({}): креды сохранены, повтор при следующей пересадке линка",
             reason);
    }
}

}  // namespace

event::OrgInfo organization_info(const Host& host) {
    const auto& organization = *host.account.organization;
    return {organization.name, organization.features,
            card(host, admin_title, fmt::format("Вход: {}", organization.name))};
}

Task<bool> sign_in(Host& host, org_creds::Credentials credentials, bool silently) {
    const auto user = credentials.user;
    auto answer = co_await host.server.call(wire::Login{credentials.login, credentials.password.clone()});
    if (!answer) {
        if (silently)
            diag("тихий вход в организацию не выполнен: {}", answer.error().text);
        else
            notify_admin(host, user, answer.error().text);
        co_return false;
    }
    if (std::holds_alternative<wire::NeedCode>(*answer)) {
        if (silently) diag("тихий вход в организацию невозможен: включён одноразовый код (TOTP), нужен ручной вход");
        notify_admin(host, user, "Нужен одноразовый код");
        co_return false;
    }
    auto* signed_in = std::get_if<wire::LoggedIn>(&*answer);
    if (!signed_in) {
        co_await refused(host, user, refusal(answer, "Вход не принят"), silently);
        co_return false;
    }

    if (silently) diag("тихий вход в организацию восстановлен: {}", signed_in->organization);
    credentials = co_await host.pool.run([folder = host.cfg.state_dir, credentials = std::move(credentials)]() mutable {
        org_creds::save(folder, credentials);
        return std::move(credentials);
    });
    auto& account = host.account;
    if (account.organization && account.organization->user != user)
        fanout_admin(host.programs, account.organization->user, event::OrgSignedOut{});
    account.credentials = std::move(credentials);
    account.organization = {signed_in->organization, std::move(signed_in->features), user};
    account.profile.reset();
    if (user) account.claimed_names.erase(*user);
    fanout_admin(host.programs, user, organization_info(host));
    co_await fetch_profile(host, user);
    co_return true;
}

Task<> run(Host& host, const HostCmd& from, command::OrgLogin& wish) {
    const auto user = from.user();
    cancel_dials(host, user);
    co_await forget_credentials(host, user);
    co_await sign_in(host, {std::move(wish.login), std::move(wish.password), user}, false);
}

Task<> run(Host& host, const HostCmd& from, command::OrgLogout&) {
    const auto user = from.user();
    cancel_dials(host, user);
    co_await forget_credentials(host, user);
    const auto answer = co_await host.server.call(wire::Logout{});
    if (!answer || !std::holds_alternative<wire::LoggedOut>(*answer)) {
        notify_admin(host, user, fmt::format("Выход не принят: {}", refusal(answer)));
        co_return;
    }
    host.account.sign_out();
    host.account.claimed_names.erase(user);
    fanout_admin(host.programs, user, event::OrgSignedOut{});
}

Task<> run(Host& host, const HostCmd& from, command::ProfilePut& wish) {
    const auto user = from.user();
    if (!host.account.organization) {
        notify_admin(host, user, "Профиль не сохранён: сначала войдите в аккаунт");
        co_return;
    }
    auto answer = co_await host.server.call(wire::ProfilePut{std::move(wish.name), std::move(wish.data)});
    if (auto* profile = answer ? std::get_if<wire::Profile>(&*answer) : nullptr)
        take_profile(host, user, *profile);
    else if (answer && !std::holds_alternative<wire::Failure>(*answer) &&
             !std::holds_alternative<wire::ConnectRejected>(*answer))
        notify_admin(host, user, "Профиль не сохранён");
    else
        notify_admin(host, user, fmt::format("Профиль не сохранён: {}", refusal(answer)));
}

void run(Host& host, const HostCmd& from, command::ClaimName& wish) {
    host.account.claimed_names[from.user()] = first_line_as_name(wish.name);
}

}  // namespace qz::host
