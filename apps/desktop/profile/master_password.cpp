#include "desktop/profile/master_password.h"

#include "base/text.h"
#include "desktop/profile/folder.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "records/state_files.h"
#include "state/access_password.h"

namespace qz::desktop {
namespace {

constexpr auto not_written = "Мастер-пароль не сохранился — проверьте доступ к папке данных программы";

platform::Path file() { return own_file("master.hash"); }
Result<std::string> stored() {
    const auto hash = platform::read_plain_file(file(), 4096);
    if (!hash) return hash.error().code == platform::missing ? Result<std::string>() : fail(hash.error());
    return std::string(trim(as_text(*hash)));
}

}  // namespace

bool has_master_password() {
    const auto hash = stored();
    return !hash || !hash->empty();
}

bool is_master_password(std::string_view text) {
    const auto hash = stored();
    return hash && access_password_matches(text, *hash);
}

Result<> set_master_password(std::string_view text) {
    const auto hash = hash_access_password(text);
    if (!hash || !platform::make_folders(own_folder()) || !secure_state::write(file(), *hash)) return fail(not_written);
    return {};
}

Result<> remove_master_password(std::string_view current) {
    if (!is_master_password(current))
        return fail("Мастер-пароль не снят: текущий не совпал — проверьте ввод и повторите");
    std::error_code error;
    std::filesystem::remove(file(), error);
    return error ? fail(not_written) : Result<>();
}

}  // namespace qz::desktop
