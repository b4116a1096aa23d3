// Takes the settings of this PC to another one, in a file.
#include "desktop/link/settings_transfer.h"

#include <fmt/ranges.h>

#include "desktop/profile/autorun.h"
#include "desktop/screens/settings.h"
#include "diag/log.h"

namespace qz::desktop {
namespace {

using namespace ui;

struct Transfer {
    std::string file;
    std::shared_future<Result<>> written;
    std::shared_future<std::expected<FileSettings, Problems>> read;
};

void tell_written(Ui& ui, const Transfer& transfer, const Result<>& written, View& view) {
    if (!written) return view.status.error(ui, filled("Файл не записан: {}", text::tr_message(written.error().text)));
    write_log(text::format("Настройки сохранены в {}", transfer.file));
    view.status.info(ui, "Настройки экспортированы");
}

void ask_to_apply(Ui& ui, const std::expected<FileSettings, Problems>& read, View& view) {
    if (!read) {
        const Problems& problems = read.error();
        for (const auto& problem : problems) write_log(text::format("Импорт настроек: {}", problem));
        const std::string others = problems.size() > 1 ? text::format(" (и ещё {})", problems.size() - 1) : "";
        return view.status.error(ui, filled("Файл не принят: {}{}", problems.front(), others));
    }
    std::vector<std::string> lines = describe(*read);
    if (lines.empty())
        return view.status.error(ui,
                                 "В файле нет настроек для применения — выберите файл, экспортированный из Q-Zandrel");
    view.imported = *read;
    view.settings_import = {
        .title = "Импорт настроек",
        .text = filled("Будут применены настройки:\n• {}", fmt::to_string(fmt::join(lines, "\n• "))),
        .confirm = "Применить",
        .needs_click = true};
}

// The service tells of each setting by itself. This sums up, when all that has been said.
void tell_outcome(Ui& ui, const WindowState& state, View& view) {
    const auto waits = [&](std::size_t wish) { return state.waits_for(wish); };
    if (!view.import_wishes || std::ranges::any_of(*view.import_wishes, waits)) return;
    view.import_wishes.reset();
    const FileSettings left = missing(state, view.imported);
    std::string problem(text::tr_message(view.import_problem));
    if (left != FileSettings())
        problem += (problem.empty() ? "" : "; ") +
                   text::format("служба не подтвердила: {}", fmt::to_string(fmt::join(describe(left), "; ")));
    const auto outcome = problem.empty() ? filled("Применено настроек: {}", describe(view.imported).size())
                                         : filled("Импорт настроек: {}", problem);
    write_log(outcome.shown().toStdString());
    problem.empty() ? view.status.success(ui, outcome) : view.status.error(ui, outcome);
}

}  // namespace

void transfer_card(Ui& ui, const WindowState& state, View& view) {
    card(ui, Icon::file, "Перенос настроек", "Файл с режимами доступа, политикой файлов и списками допуска", [&] {
        Transfer& transfer = ui.keep<Transfer>("transfer");
        if (const auto written = finished(ui, transfer.written)) tell_written(ui, transfer, *written, view);
        if (const auto read = finished(ui, transfer.read)) ask_to_apply(ui, *read, view);

        tell_outcome(ui, state, view);

        bool take_out = false, bring_in = false;
        const Text hint = state.linked ? Text() : no_link;
        ui.row([&] {
            const double half = (ui.width() - ui.gap) / 2;
            take_out = button(ui, {.text = "Экспортировать",
                                   .enabled = state.linked,
                                   .icon = Icon::upload,
                                   .width = half,
                                   .name = "config-export",
                                   .hint = hint});
            bring_in = button(ui, {.text = "Импортировать",
                                   .enabled = state.linked,
                                   .icon = Icon::download,
                                   .width = half,
                                   .name = "config-import",
                                   .hint = hint});
        });
        label(ui, "Пароли, коды и ключ устройства не экспортируются.", caption());

        if (take_out)
            save_file(ui, "q-zandrel-client.json", "Настройки Q-Zandrel", "json",
                      [&transfer, settings = settings_of(state, autorun_on())](const std::string& file) {
                          transfer.file = file;
                          transfer.written =
                              std::async(std::launch::async, [=] { return save_settings(file, settings); });
                      });
        if (bring_in)
            pick_file(ui, [&transfer](const std::string& file) {
                transfer.read = std::async(std::launch::async, [file] { return read_settings(file); });
            });
    });
}

void apply_import(Ui& ui, const WindowState& state, View& view) {
    auto commands = commands_for(view.imported, state);
    if (!commands) return view.status.error(ui, filled("Файл не принят: {}", text::tr_message(commands.error().text)));
    const auto autorun = view.imported.autorun;
    const auto switched = autorun ? set_autorun(*autorun) : Result<>();
    view.import_problem = switched ? "" : switched.error().text;
    auto& wishes = view.import_wishes.emplace(commands->size());
    for (std::size_t i = 0; i < wishes.size(); ++i)
        view.done.send({.command = std::move((*commands)[i]), .wish = &wishes[i]});
}

}  // namespace qz::desktop
