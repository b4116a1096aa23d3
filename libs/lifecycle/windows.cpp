#include "lifecycle/windows.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/product.h"
#include "platform/processes.h"
#include "records/trusted_files.h"

namespace qz::lifecycle {
namespace {

platform::Path installed(std::string_view program) {
    return setup::install_dir() / platform::program_file_name(program);
}

bool is_window(const platform::Path& image) {
    return std::ranges::any_of(product::programs, [&](const auto& program) {
        return program.role && std::ranges::find(program.names, image, installed) != program.names.end();
    });
}

}  // namespace

Result<> launch_window_for(const platform::Path& image, const platform::WindowIdentity& who, bool comes_back) {
    if (!is_window(image)) return fail("путь восстановления не входит в установленный allowlist");
    const auto session = platform::find_session(who.session);
    if (!session || !session->user) return fail("исходный пользовательский сеанс недоступен");
    if (platform::window_identity(*session) != who)
        return fail("происхождение пользовательского сеанса изменилось или не проверено");
    auto user = platform::find_user(*session->user);
    if (!user) return fail("окружение исходного пользователя недоступно");

    platform::Launch launch{.program = image,
                            .environment = platform::environment_of(*user),
                            .user = *user,
                            .folder = user->home,
                            .outlives_service = true};
    platform::append_session(launch.environment, *session);
    if (comes_back) launch.environment.emplace_back("QZ_COMES_BACK=1");
    const auto window = platform::start(launch);
    if (!window)
        return fail(fmt::format("окно исходного сеанса не создано: {}", window.error().code), window.error().code);
    return {};
}

bool has_client_window() {
    std::error_code ignored;
    return std::filesystem::is_regular_file(
        std::filesystem::symlink_status(installed(product::client.name()), ignored));
}

Result<> open_client_window() {
    const auto session = platform::console_session();
    if (!session) return fail("нет консольного сеанса");
    const auto who = platform::window_identity(*session);
    if (!who) return fail("в консольном сеансе нет вошедшего пользователя");
    const auto image = installed(product::client.name());
    if (!has_client_window()) return fail(fmt::format("{} не найден рядом со службой", image.filename().string()));
    return launch_window_for(image, *who);
}

}  // namespace qz::lifecycle
