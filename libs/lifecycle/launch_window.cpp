#include "lifecycle/launch_window.h"

#include <fmt/format.h>

#include <algorithm>

#include "diag/helpers.h"
#include "state/trusted_files.h"

namespace qz::lifecycle {

namespace {

// Also those of earlier versions.
constexpr std::string_view window_programs[]{"q-zandrel-client", "q-zandrel-admin", "qzandrel-client",
                                             "qzandrel-admin"};

platform::Path installed(std::string_view program) {
    return setup::install_dir() / platform::program_file_name(program);
}

}  // namespace

platform::Path client_window() { return installed("q-zandrel-client"); }

Result<> launch_window_for(const platform::Path& program, const platform::WindowIdentity& whose) {
    if (std::ranges::none_of(window_programs, [&](auto name) { return installed(name) == program; }))
        return fail("путь восстановления не входит в установленный allowlist");
    const auto session = platform::find_session(whose.session);
    if (!session || !session->user) return fail("исходный пользовательский сеанс недоступен");
    if (platform::window_identity(*session) != whose)
        return fail("происхождение пользовательского сеанса изменилось или не проверено");

    platform::Launch launch{.program = program, .arguments = {}, .environment = platform::own_environment()};
    if (auto person = desk::run_as_person(launch, *session); !person)
        return fail(fmt::format("токен окна не скопирован: {}", person.error().text));
    platform::append_session(launch.environment, *session);
    const auto started = platform::start(launch);
    if (!started)
        return fail(fmt::format("окно исходного сеанса не создано: {}", started.error().text), started.error().code);
    return {};
}

}  // namespace qz::lifecycle
