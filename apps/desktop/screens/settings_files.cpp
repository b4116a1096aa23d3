#include <algorithm>
#include <span>

#include "desktop/screens/settings.h"
#include "proto/policy.h"
#include "state/file_limits.h"

namespace qz::desktop {
namespace {

using namespace ui;
namespace choice = proto::policy::choice;

// Both travel in one message.
void send_policy(Ui& ui, const WindowState& state, View& view, std::optional<int> direction,
                 std::optional<int> clipboard) {
    using namespace proto::policy;
    const std::uint32_t latest = latest_rights(state, view);
    const auto files = direction ? choice::FileDirection(*direction) : choice::files_in(latest);
    const auto texts = clipboard ? choice::ClipboardPolicy(*clipboard) : choice::clipboard_in(latest);
    constexpr std::uint32_t both = Right::files | no_files_in | no_files_out | Right::clipboard | no_clipboard_files;
    const std::uint32_t changed = (latest & ~both) | choice::rights_of(files) | choice::rights_of(texts);
    if (leaves_none(changed)) return view.status.error(ui, "Хотя бы одно право должно остаться");
    ask_for_rights(view, changed, command::SetFilePolicy{files, texts});
}

void size_limit(Ui& ui, const WindowState& state, View& view, const Choice& common) {
    constexpr auto megabytes = std::span(file_limits).subspan<1>();
    Choice sizes = common;
    sizes.name = "size";
    sizes.about = "Максимальный размер файла";
    for (const auto size : megabytes) {
        if (state.file_limit == std::uint64_t(size) << 20) sizes.selected = int(sizes.labels.size());
        sizes.labels.push_back(size == 2048 ? Text("2 ГБ") : filled("{} МБ", size));
    }
    sizes.enabled &= state.file_limit.has_value();
    label(ui, "Максимальный размер файла", small_note());
    const auto chosen = segmented_choice(ui, sizes);
    if (chosen && *chosen != sizes.selected) view.done.send({command::SetFileLimit{megabytes[std::size_t(*chosen)]}});
    if (sizes.selected < 0)
        label(ui,
              state.file_limit == 0 ? "Приём запрещён: проверьте сохранённую политику" : "Ожидаем политику от службы",
              note());
}

void file_transfer_card(Ui& ui, const WindowState& state, View& view) {
    card(ui, Icon::folder, "Передача файлов", {}, [&] {
        ui.hinted(state.linked ? Text() : no_link, [&] {
            if (toggle_row(ui, {.title = "Обмен файлами",
                                .hint = "Полученные файлы сохраняются в папку Q-Zandrel на этом ПК",
                                .on = state.files_receive,
                                .enabled = state.linked,
                                .name = "files-receive"}))
                view.done.send({command::SetFilesReceive{!state.files_receive}});
        });
        const Choice common{.enabled = state.linked && state.files_receive,
                            .hint = !state.linked          ? no_link
                                    : !state.files_receive ? "Сначала включите обмен файлами"
                                                           : Text()};
        ui.space(4);
        label(ui, "Направление передачи", small_note());
        Choice directions = common;
        directions.name = "direction";
        directions.about = "Направление передачи";
        directions.labels = {"В обе стороны", "На этот ПК", "С этого ПК"};
        if (state.file_direction < choice::no_files) directions.selected = state.file_direction;
        const auto chosen = segmented_choice(ui, directions);
        if (chosen && *chosen != directions.selected) send_policy(ui, state, view, chosen, {});
        ui.space(4);
        size_limit(ui, state, view, common);
        ui.space(4);
        if (button(ui, {.text = "Открыть полученные файлы", .icon = Icon::folder, .width = ui.width()}))
            open_received_files(ui, view, state.linked);
    });
}

void clipboard_card(Ui& ui, const WindowState& state, View& view) {
    card(ui, Icon::copy, "Буфер обмена", {}, [&] {
        const int now = std::min<int>(state.clipboard, 2);
        const auto chosen = segmented_choice(ui, {.name = "clipboard",
                                                  .about = "Буфер обмена",
                                                  .labels = {"Выключен", "Текст", "Текст и файлы"},
                                                  .selected = now,
                                                  .enabled = state.linked,
                                                  .hint = state.linked ? Text() : no_link});
        if (chosen && *chosen != now) send_policy(ui, state, view, {}, chosen);
    });
}

void after_session_card(Ui& ui, const WindowState& state, View& view) {
    card(ui, Icon::lock, "После сеанса", "Что делать, когда специалист отключился", [&] {
        ui.hinted(state.linked ? Text() : no_link, [&] {
            if (toggle_row(ui, {.title = "Блокировать экран после сеанса",
                                .hint = "После отключения специалиста система запросит пароль",
                                .on = state.lock_on_end,
                                .enabled = state.linked,
                                .name = "lock-on-end"}))
                view.done.send({command::SetLockOnEnd{!state.lock_on_end}});
        });
    });
}

}  // namespace

void files_tab(Ui& ui, const WindowState& state, View& view) {
    file_transfer_card(ui, state, view);
    clipboard_card(ui, state, view);
    after_session_card(ui, state, view);
}

}  // namespace qz::desktop
