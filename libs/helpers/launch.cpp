#include "helpers/launch.h"

#include <fmt/format.h>

#include <cerrno>
#include <sstream>

#include "platform/errors.h"
#include "platform/identity.h"

namespace qz::helpers {
namespace {

// This program again, as `helper`.
Result<platform::Launch> plan(const boost::asio::ip::tcp::endpoint& address, std::string_view pass, Helper helper) {
    std::ostringstream text;
    text << address;
    platform::Launch launch{.program = platform::own_image(),
                            .arguments = {helper == Helper::desktop ? "--desktop" : "--clipboard", text.str()},
                            .environment = platform::own_environment({"QZ_DESK_TOKEN"})};
    if (launch.program.empty()) return platform::os_failure("/proc/self/exe", ENOENT);
    launch.environment.push_back(fmt::format("QZ_DESK_TOKEN={}", pass));
    if (helper == Helper::desktop) launch.environment.push_back(platform::large_pages);
    return launch;
}

Result<> run_as(std::uint32_t id, platform::Launch& launch) {
    auto user = platform::find_user(id);
    if (!user) return fail(user.error());
    // That is no service, and its programs keep their files in a home of its own.
    std::erase_if(launch.environment, [](const std::string& entry) {
        return entry.starts_with("QZ_SERVICE_CONTROL=") || entry.starts_with("HOME=");
    });
    launch.environment.push_back("HOME=" + user->home.string());
    launch.user = std::move(*user);
    return {};
}

}  // namespace

Result<platform::Child> launch_session_helper(const boost::asio::ip::tcp::endpoint& address, std::string_view pass,
                                              Helper helper) {
    const auto session = platform::console_session();
    if (!session) return fail("нет консольного сеанса");
    if (session->environment.empty()) return fail("у консольного сеанса ещё нет экрана");
    auto launch = plan(address, pass, helper);
    if (!launch) return fail(launch.error());
    launch->dies_with_us = helper == Helper::clipboard;

    if (!session->user && !platform::is_local_system())
        return fail(fmt::format("сеанс не назначен: {}", int(platform::denied)));
    if (const auto done = run_as(session->user.value_or(session->owner), *launch); !done) return fail(done.error());
    platform::append_session(launch->environment, *session);

    auto child = platform::start(*launch);
    if (!child) return fail(fmt::format("захват в консольном сеансе не запустился: {}", child.error().code));
    return child;
}

Result<platform::Child> launch_desktop_helper(const boost::asio::ip::tcp::endpoint& address, std::string_view pass) {
    if (platform::own_session() == 0) return launch_session_helper(address, pass, Helper::desktop);
    auto launch = plan(address, pass, Helper::desktop);
    if (!launch) return fail(launch.error());
    auto child = platform::start(*launch);
    if (!child) return fail("захват текущего сеанса не запустился: " + child.error().text);
    return child;
}

}  // namespace qz::helpers
