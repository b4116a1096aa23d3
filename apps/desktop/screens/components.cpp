// Whether the programs on this PC are the ones that support expects.
#include <fmt/chrono.h>

#include "base/local_time.h"
#include "base/version.h"
#include "desktop/link/installed_files.h"
#include "desktop/screens/settings.h"
#include "lifecycle/registration.h"
#include "proto/sha256.h"

namespace qz::desktop {
namespace {

using namespace ui;

using Installation = std::optional<std::vector<InstalledFile>>;

struct Checked {
    Installation installation;
    std::string digest, service_version;  // empty: could not be found out
    WallTime time;
    Instant at;
};

std::string digest_of_this_program() {
    constexpr std::uint64_t most = 256 << 20, piece = 64 << 10;
    const auto file = platform::open_plain_file(platform::own_image());
    const auto before = file ? platform::info_of(*file) : fail(file.error());
    if (!before || before->kind != platform::FileKind::file || before->size == 0 || before->size > most) return {};
    proto::Sha256 sum;
    for (std::uint64_t from = 0; from < before->size;) {
        const auto bytes = platform::read_file(*file, piece, from);
        if (!bytes || bytes->empty()) return {};
        sum.add(*bytes);
        from += bytes->size();
    }
    const auto after = platform::info_of(*file);
    if (!after || after->size != before->size || after->modified != before->modified) return {};
    return to_hex(sum.digest());
}

Checked check() {
    Checked checked{.installation = installed_files(), .digest = digest_of_this_program()};
    if (!platform::variable("QZ_CLIENT_DIR"))
        if (const auto version = lifecycle::service_state().version; parse_version(version))
            checked.service_version = version;
    checked.time = wall_now();
    checked.at = Clock::now();
    return checked;
}

std::string with_zone(WallTime time) {
    std::string text = fmt::format("{:%Y-%m-%d %H:%M:%S %z}", local_time(time));
    return text.insert(text.size() - 2, ":");  // "+03:00"
}

struct Check {
    std::shared_future<Checked> running;
    std::optional<Checked> last;
    std::shared_future<Installation> looking;  // whether it is still the same
    double looked_at = 0;                      // on the window's clock
    bool outdated = false;
};

void follow(Ui& ui, Check& check) {
    if (auto checked = finished(ui, check.running)) {
        check.last = std::move(checked);
        check.outdated = false;
        check.looked_at = ui.window.now;
    }
    if (!check.last || check.outdated) return;
    if (const auto now = finished(ui, check.looking)) check.outdated = !*now || *now != check.last->installation;
    if (check.looking.valid() || ui.window.now < check.looked_at + 2) return;
    check.looked_at = ui.window.now;
    check.looking = std::async(std::launch::async, installed_files);
}

void result(Ui& ui, const Checked& checked, bool outdated) {
    const auto or_else = [](const std::string& value, const char* none) {
        return value.empty() ? Text(none) : as_is(value);
    };
    value_row(ui, {.name = "SHA-256 окна", .value = or_else(checked.digest, "не вычислялся"), .selectable = true});
    value_row(ui, {.name = "Файл службы", .value = or_else(checked.service_version, "неизвестна")});
    value_row(ui, {.name = "Цифровая подпись",
                   .value = checked.digest.empty() ? "Файл недоступен для проверки" : "Подпись не проверялась"});
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(elapsed(checked.at)).count();
    label(ui,
          as_is(fmt::format("{}: {} · {} {}", text::tr("Последняя проверка"), with_zone(checked.time), seconds,
                            text::tr("с. назад"))),
          note());
    if (outdated)
        label(ui, "Устарело: установка изменилась или недоступна. Повторите проверку.",
              {.font = {13}, .colour = palette().warning});
    else
        label(ui, "Снимок метаданных установки не изменился; это не непрерывная проверка подписи.", note());
    ui.window.repaint_after(1);
}

}  // namespace

void components_card(Ui& ui, const WindowState&, View&) {
    card(ui, Icon::shield, "Проверка файлов компонентов",
         "Сверка контрольной суммы SHA-256 и версии установленной службы на диске", [&] {
             Check& known = ui.keep<Check>("check");
             follow(ui, known);
             if (known.last)
                 result(ui, *known.last, known.outdated);
             else
                 label(
                     ui,
                     "Вы можете вычислить контрольную сумму SHA-256 и сверить версии исполняемых файлов окна и службы "
                     "на диске.",
                     note());
             const bool busy = known.running.valid();
             if (button(ui, {.text = busy         ? "Проверяем локальный файл…"
                                     : known.last ? "Пересчитать контрольную сумму"
                                                  : "Проверить локальный файл",
                             .enabled = !busy,
                             .width = ui.width(),
                             .name = "check-files"}))
                 known.running = std::async(std::launch::async, check);
         });
}

}  // namespace qz::desktop
