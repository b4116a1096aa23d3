#include "lifecycle/install/system_entries.h"

#include <fmt/ranges.h>

#include <vector>

#include "base/product.h"
#include "lifecycle/system_files.h"
#include "platform/autostart.h"
#include "records/settings.h"

namespace qz::install {
namespace {

using lifecycle::SystemFile;

std::string menu_entry(const platform::Path& program, std::string_view name, std::string_view more = {}) {
    return fmt::format(R"([Desktop Entry]
Type=Application
Name={}
Comment=Remote support
Comment[ru]=Удалённая поддержка
Exec={}
Icon=q-zandrel
Categories=Network;RemoteAccess;
{})",
                       name, platform::desktop_quoted(program), more);
}

// Where that fails the window says why, unless the person has changed his mind (126).
std::string removal(const platform::Path& service, const platform::Path& client) {
    const auto command =
        fmt::format(R"(why=$(pkexec '{}' remove --quiet 2>&1) || [ $? = 126 ] || exec '{}' --removal-failed="$why")",
                    service.native(), client.native());
    return fmt::format(R"(Actions=remove;

[Desktop Action remove]
Name=Remove Q-Zandrel
Name[ru]=Удалить Q-Zandrel
Exec=sh -c {}
)",
                       platform::desktop_quoted(command));
}

// What the desktop tells people when it asks for an administrator's password.
std::string policy(const platform::Path& client, const platform::Path& service) {
    const auto action = [](std::string_view id, const platform::Path& program, std::string_view argument,
                           std::string_view english, std::string_view russian) {
        return fmt::format(R"(  <action id="org.q-zandrel.{0}">
    <description>{3}</description>
    <description xml:lang="ru">{4}</description>
    <message>{3}</message>
    <message xml:lang="ru">{4}</message>
    <defaults>
      <allow_any>auth_admin</allow_any>
      <allow_inactive>auth_admin</allow_inactive>
      <allow_active>auth_admin</allow_active>
    </defaults>
    <annotate key="org.freedesktop.policykit.exec.path">{1}</annotate>
    <annotate key="org.freedesktop.policykit.exec.argv1">{2}</annotate>
  </action>
)",
                           id, program.native(), argument, english, russian);
    };
    return fmt::format(
        R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE policyconfig PUBLIC "-//freedesktop//DTD PolicyKit Policy Configuration 1.0//EN"
 "http://www.freedesktop.org/standards/PolicyKit/1/policyconfig.dtd">
<policyconfig>
{}{}</policyconfig>
)",
        action("setup", client, "--install-service", "Authentication is required to install the Q-Zandrel service",
               "Для установки службы Q-Zandrel нужны права администратора"),
        action("removal", service, "remove", "Authentication is required to remove Q-Zandrel",
               "Для удаления Q-Zandrel нужны права администратора"));
}

std::string ufw_profile() {
    return fmt::format(R"([Q-Zandrel]
title=Q-Zandrel
description=Remote support within the local network
ports={}/udp
)",
                       settings::lan_port.usual);
}

std::string firewalld_profile() {
    return fmt::format(R"(<?xml version="1.0" encoding="utf-8"?>
<service>
  <short>Q-Zandrel</short>
  <description>Remote support within the local network</description>
  <port protocol="udp" port="{}"/>
</service>
)",
                       settings::lan_port.usual);
}

}  // namespace

Result<> add_system_entries(const platform::Path& install_dir, std::string_view icon, bool starts_at_sign_in) {
    const auto client = install_dir / product::client.name(), admin = install_dir / product::admin.name(),
               service = install_dir / product::service.name();
    std::vector<std::string> failures;
    const auto add = [&](SystemFile file, std::string_view content) {
        if (const auto written = write_system_file(file, content); !written) failures.push_back(written.error().text);
    };
    if (!icon.empty()) add(SystemFile::icon, icon);
    // A running desktop looks for new icons only when the folder of their theme has changed.
    const auto theme = lifecycle::place_of(SystemFile::icon).parent_path().parent_path().parent_path();
    std::error_code ignored;
    last_write_time(theme, std::filesystem::file_time_type::clock::now(), ignored);
    add(SystemFile::client_menu, menu_entry(client, "Q-Zandrel Client", removal(service, client)));
    if (is_regular_file(symlink_status(admin))) add(SystemFile::admin_menu, menu_entry(admin, "Q-Zandrel Admin"));
    add(SystemFile::raising_rights, policy(client, service));
    // Also for a firewall that comes later.
    add(SystemFile::ufw_profile, ufw_profile());
    add(SystemFile::firewalld_profile, firewalld_profile());
    if (starts_at_sign_in)
        if (const auto written = platform::start_at_every_sign_in(
                "q-zandrel-tray", {.title = "Q-Zandrel Client", .program = client, .argument = "--tray"});
            !written)
            failures.push_back(written.error().text);
    return failures.empty() ? Result<>() : fail(fmt::format("{}", fmt::join(failures, "; ")));
}

}  // namespace qz::install
