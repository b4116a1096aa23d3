/*
 * Lists the journals of sessions and draws the card that shows them and opens them in another
 * program. session_journals does the slow work on the disk and runs on another thread, so the
 * window keeps drawing. The card holds the pending read and the last result between frames, and
 * draws whichever it has. Reading starts only at the press of a button.
 */
#include "desktop/screens/journals.h"

#include <fmt/format.h>

#include <algorithm>

#include "desktop/screens/settings.h"
#include "diag/log.h"
#include "platform/errors.h"

namespace qz::desktop {
namespace {

using namespace ui;

// The first limits all names in the folder, journals or not, and going over it is an error. The
// second merely cuts the sorted list.
constexpr std::size_t most_files = 4096, most_shown = 200;

// The name is later joined to the folder's path and opened, so separators, colons and spaces are
// refused. "s1-actions.log" passes; "-actions.log" alone doesn't, as something must stand before
// the ending.
bool is_journal(std::string_view name) {
    constexpr std::string_view end = "-actions.log",
                               letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-._";
    return name.size() > end.size() && name.ends_with(end) && name.find_first_not_of(letters) == name.npos;
}

void journal_line(Ui& ui, const platform::Path& folder, const Journal& journal, View& view) {
    // The buttons of all lines have the same text, so each line is a part of its own, named after
    // its file.
    ui.part(journal.name, [&] {
        label(ui, filled("{} · {} байт", journal.name, journal.size), {.font = {13}});
        if (button(ui, {.text = "Открыть журнал", .kind = ButtonKind::link, .height = 28}))
            open_outside(ui, view, folder / journal.name);
    });
}

}  // namespace

// A missing folder is an empty list and not a failure, since no session may have taken place yet.
// After that the list is all or nothing: one journal that can't be examined fails the whole call,
// except when it has vanished since the names were read.
Result<std::vector<Journal>> session_journals(const platform::Path& path) {
    const auto folder = platform::hold_folder(path);
    if (!folder && folder.error().code == platform::missing) return {};
    if (!folder && folder.error().code == platform::redirected) return fail("Каталог журналов не должен быть ссылкой");
    if (!folder) return fail(fmt::format("Журналы недоступны: {}", folder.error().text));
    const auto names = platform::names_in(*folder);
    if (!names) return fail(fmt::format("Список журналов неполон: {}", names.error().text));
    if (names->size() > most_files) return fail("Слишком много файлов в каталоге журналов; список не загружен");

    std::vector<Journal> journals;
    for (const std::string& name : *names) {
        if (!is_journal(name)) continue;
        const auto info = platform::info_of(*folder, name);
        if (!info && info.error().code == platform::missing) continue;  // the service has just removed it
        if (!info) return fail(fmt::format("Журнал недоступен: {}", info.error().text));
        // A folder or other kind of entry can bear a fitting name too; it is passed over silently.
        if (info->kind == platform::FileKind::file) journals.push_back({name, info->size, info->modified});
    }
    // Newest first. Journals of the same time are ordered by name, descending, so that repeated
    // reads give the same order.
    std::ranges::sort(journals, std::greater(), [](const Journal& journal) {
        return std::pair(journal.modified, std::string_view(journal.name));
    });
    // Must come after the sort, or it would drop arbitrary journals instead of the oldest.
    if (journals.size() > most_shown) journals.resize(most_shown);
    return journals;
}

void journals_card(Ui& ui, const WindowState&, View& view) {
    using Found = Result<std::vector<Journal>>;
    card(ui, Icon::book, "Журналы", "Для обращения в поддержку; журналы сеансов открываются в текстовом редакторе",
         [&] {
             const auto state_folder = platform::default_state_dir(), sessions = state_folder / "sessions";
             ui.part("window", [&] {
                 value_row(ui, {.name = "Журнал окна", .value = as_is(log_folder().native()), .selectable = true});
             });
             value_row(ui,
                       {.name = "Журнал службы", .value = as_is((state_folder / "logs").native()), .selectable = true});
             if (button(ui, {.text = "Открыть папку журналов", .icon = Icon::folder, .width = ui.width()})) {
                 // The folder may not exist yet. If it can't be created, opening it is tried all
                 // the same.
                 std::error_code ignored;
                 std::filesystem::create_directories(log_folder(), ignored);
                 open_outside(ui, view, log_folder());
             }
             separator(ui);

             show_if_looked_for(ui, view, SupportCard::journals, "show-journals");
             // A valid `reading` stands for a read in progress: it disables the button, so two
             // never run at once. `found` keeps the former list on view until the next result
             // replaces it.
             auto& reading = ui.keep<std::shared_future<Found>>("reading");
             auto& found = ui.keep<std::optional<Found>>("found");
             if (auto journals = finished(ui, reading)) found = std::move(journals);
             if (button(ui, {.text = reading.valid() ? "Читаем список…" : "Показать журналы сеансов",
                             .enabled = !reading.valid(),
                             .width = ui.width(),
                             .name = "show-journals"}))
                 reading = std::async(std::launch::async, [sessions] { return session_journals(sessions); });
             // Three levels: nothing has been read yet, reading failed, or there is a list, which
             // may be empty.
             if (!found) return;
             if (!*found) return label(ui, of_service(found->error().text), {.colour = palette().danger});
             if ((*found)->empty())
                 return label(ui, "Журналов сеансов пока нет — они появятся после первого сеанса", note());
             label(ui, "Не более 200 последних записей. Журналы могут содержать имена переданных файлов.", note());
             ui.scroll({.name = "client-session-journals", .height = 220, .shrinks = true, .shade = palette().surface},
                       [&] {
                           for (const Journal& journal : **found) journal_line(ui, sessions, journal, view);
                       });
         });
}

}  // namespace qz::desktop
