#include "host/commands/account.h"

#include "diag/log.h"
#include "host/commands/commands.h"
#include "host/sessions/notices.h"
#include "host/sessions/session_lists.h"

namespace qz::host {

namespace {

namespace wire = proto::wire;

Task<> forget_credentials(Host& host) {
    host.account.credentials.reset();
    const auto cleared = co_await host.pool.run([folder = host.cfg.state_dir] { return org_creds::clear(folder); });
    if (!cleared) diag("креды организации не стёрты: {}", cleared.error().text);
}

void take_profile(Host& host, wire::Profile& profile) {
    host.account.profile = {std::move(profile.display_name), std::move(profile.avatar)};
    fanout_admin(host.programs, *host.account.profile);
}

Task<> fetch_profile(Host& host) {
    auto answer = co_await host.server.call(wire::ProfileGet{});
    if (!answer)
        fanout_admin(host.programs,
                     event::Notice{fmt::format("Не удалось загрузить профиль аккаунта: {}", answer.error().text)});
    else if (auto* profile = std::get_if<wire::Profile>(&*answer))
        take_profile(host, *profile);
    else
        fanout_admin(host.programs, event::Notice{"Не удалось загрузить профиль аккаунта. Повторите вход"});
}

Task<> refused(Host& host, const std::string& reason, bool silently) {
    if (!silently) {
        notify_admin(host, reason);
    } else if (reason == wire::wrong_login) {
        co_await forget_credentials(host);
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
    auto answer = co_await host.server.call(wire::Login{credentials.login, credentials.password.clone()});
    if (!answer) {
        if (silently)
            diag("тихий вход в организацию не выполнен: {}", answer.error().text);
        else
            notify_admin(host, answer.error().text);
        co_return false;
    }
    if (std::holds_alternative<wire::NeedCode>(*answer)) {
        if (silently) diag("тихий вход в организацию невозможен: включён одноразовый код (TOTP), нужен ручной вход");
        notify_admin(host, "Нужен одноразовый код");
        co_return false;
    }
    auto* account = std::get_if<wire::LoggedIn>(&*answer);
    if (!account) {
        const bool has_reason =
            std::holds_alternative<wire::Failure>(*answer) || std::holds_alternative<wire::ConnectRejected>(*answer);
        if (has_reason)
            co_await refused(host, refusal(answer), silently);
        else if (!silently)
            notify_admin(host, "Вход не принят");
        co_return false;
    }

    if (silently) diag("тихий вход в организацию восстановлен: {}", account->organization);
    credentials = co_await host.pool.run([folder = host.cfg.state_dir, credentials = std::move(credentials)]() mutable {
        org_creds::save(folder, credentials);
        return std::move(credentials);
    });
    host.account = {.credentials = std::move(credentials),
                    .organization = Account::Organization{account->organization, std::move(account->features)},
                    .profile = {},
                    .claimed_name = {}};
    fanout_admin(host.programs, organization_info(host));
    co_await fetch_profile(host);
    co_return true;
}

Task<> run(Host& host, const HostCmd&, command::OrgLogin& wish) {
    host.lan.cancel_dials();
    co_await forget_credentials(host);
    co_await sign_in(host, {std::move(wish.login), std::move(wish.password)}, false);
}

Task<> run(Host& host, const HostCmd&, command::OrgLogout&) {
    host.lan.cancel_dials();
    co_await forget_credentials(host);
    const auto answer = co_await host.server.call(wire::Logout{});
    if (!answer || !std::holds_alternative<wire::LoggedOut>(*answer)) {
        notify_admin(host, fmt::format("Выход не принят: {}", refusal(answer)));
        co_return;
    }
    host.account = {};
    fanout_admin(host.programs, event::OrgSignedOut{});
}

Task<> run(Host& host, const HostCmd&, command::ProfilePut& wish) {
    const auto say = [&](std::string text) { fanout_admin(host.programs, event::Notice{std::move(text)}); };
    if (!host.account.organization) {
        say("Профиль не сохранён: сначала войдите в аккаунт");
        co_return;
    }
    auto answer = co_await host.server.call(wire::ProfilePut{std::move(wish.name), std::move(wish.data)});
    if (auto* profile = answer ? std::get_if<wire::Profile>(&*answer) : nullptr)
        take_profile(host, *profile);
    else if (answer && !std::holds_alternative<wire::Failure>(*answer) &&
             !std::holds_alternative<wire::ConnectRejected>(*answer))
        say("Профиль не сохранён");
    else
        say(fmt::format("Профиль не сохранён: {}", refusal(answer)));
}

void run(Host& host, const HostCmd&, command::ClaimName& wish) {
    host.account.claimed_name = claimed_specialist_name(wish.name);
}

}  // namespace qz::host
