#include "desktop/profile/autorun.h"

#include <algorithm>

#include "desktop/profile/folder.h"
#include "platform/autostart.h"
#include "platform/files.h"
#include "records/trusted_files.h"

namespace qz::desktop {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view entry = "q-zandrel-tray", refusal = "autorun.off";

// A trial's folder of its own: nothing of the person's desktop is touched.
bool apart() { return platform::variable("QZ_CLIENT_DIR").has_value(); }

void allow() {
    std::error_code ignored;
    fs::remove(own_file(refusal), ignored);
}
void refuse() {
    std::error_code ignored;
    fs::create_directories(own_folder(), ignored);
    if (const auto folder = platform::hold_folder(own_folder()); folder && !autorun_refused())
        (void)platform::append_to(*folder, std::string(refusal), as_bytes("0"));
}

}  // namespace

bool autorun_refused() {
    std::error_code ignored;
    return fs::exists(own_file(refusal), ignored);
}

bool autorun_on() { return !autorun_refused() && (apart() || platform::starts_at_sign_in(entry)); }

Result<> set_autorun(bool on) {
    const auto not_written = [] {
        return fail("Автозапуск не записался — повторите или запустите программу от имени администратора");
    };
    if (on) {
        const auto program = platform::own_image();
        if (program.empty()) return fail("Путь программы не получен — автозапуск не изменён");
        if (program.native().find_first_of("\"\r\n") != std::string::npos)
            return fail("путь программы не записывается");
        const bool by_the_pc = platform::starts_at_sign_in(entry) && !platform::has_own_autostart(entry);
        if (!apart() && !by_the_pc &&
            !platform::start_at_sign_in(entry, {.title = "Q-Zandrel", .program = program, .argument = "--tray"}))
            return not_written();
        allow();
    } else {
        if (!apart()) (void)platform::dont_start_at_sign_in(entry);
        refuse();
    }
    return autorun_on() == on ? Result<>() : not_written();
}

void renew_autorun() {
    const bool own = platform::has_own_autostart(entry);
    if (apart() || (own && !platform::starts_at_sign_in(entry))) return;  // also when the desktop's settings say no
    const auto program = platform::own_image(), installed = setup::install_dir();
    const bool at_home = std::ranges::mismatch(installed, program).in1 == installed.end();
    if (at_home || program.empty() || own) (void)set_autorun(!autorun_refused());
}

}  // namespace qz::desktop
