// What the person and the specialists write to each other, and small files for them.
#include <deque>
#include <filesystem>

#include "desktop/screens/background.h"
#include "desktop/screens/main_screen.h"
#include "desktop/screens/specialist.h"
#include "diag/log.h"
#include "platform/files.h"
#include "proto/policy.h"
#include "ui/kit.h"

namespace qz::desktop {
namespace {

using namespace ui;

constexpr int longest_message = 400;  // characters
constexpr std::uint64_t largest_file = 700'000;

std::string heading_of(const ChatLine& line) {
    const std::string sender = line.own ? std::string(text::tr("Вы")) : specialist_name(line.sender);
    if (!line.at) return sender;
    return fmt::format("{} · {}", sender, clock_text(*line.at));
}

void bubble(Ui& ui, const ChatLine& line) {
    const Palette& colours = palette();
    ui.row([&] {
        if (line.own) ui.spring();
        ui.frame({.fill = line.own ? colours.accent_soft : colours.surface,
                  .border = colours.border,
                  .radius = 6,
                  .margin = {12, 8, 12, 8},
                  .width = 304,
                  .narrow = true},
                 [&] {
                     ui.gap = 4;
                     label(ui, as_is(heading_of(line)), {.font = {12}, .colour = colours.accent_text});
                     selectable(ui, as_is(line.text));
                 });
    });
}

// What the person writes goes to everybody who works here, and stands here once.
std::vector<const ChatLine*> lines_of(const WindowState& state) {
    std::vector<const ChatLine*> lines;
    for (const ChatLine& line : state.chat) {
        const ChatLine* last = lines.empty() ? nullptr : lines.back();
        if (last && last->own && line.own && last->text == line.text && last->session != line.session) continue;
        lines.push_back(&line);
    }
    return lines;
}

// All who work here get what the person writes and gives.
const char* to_whom(const WindowState& state, const char* one, const char* several) {
    return state.sessions.size() > 1 ? several : one;
}

// A mark ends with its message.
void title_and_copy(Ui& ui, const WindowState& state, View& view) {
    ui.row([&] {
        label(ui, to_whom(state, "Чат со специалистом", "Чат со всеми специалистами"),
              {.font = {14, Weight::medium}, .colour = palette().text_strong});
        ui.spring();
        if (state.chat.empty() || !button(ui, {.kind = ButtonKind::quiet,
                                               .icon = Icon::copy,
                                               .height = 24,
                                               .name = "chat-copy",
                                               .hint = "Копировать всю переписку"}))
            return;
        std::string all;
        for (const ChatLine* line : lines_of(state)) all += fmt::format("{}\n{}\n\n", heading_of(*line), line->text);
        if (copy_text(all))
            view.status.success(ui, "Скопировано");
        else
            view.status.error(ui, "Не удалось скопировать");
    });
}

void messages(Ui& ui, const WindowState& state, bool files, double height) {
    ui.frame({.fill = palette().surface_sunken, .radius = 6, .margin = {8, 8, 8, 8}, .height = height}, [&] {
        if (state.chat.empty())
            return label(ui,
                         files ? "Сообщений пока нет.\nНапишите специалисту или отправьте файл."
                               : "Сообщений пока нет.\nНапишите специалисту.",
                         note());
        ui.scroll({.name = "messages", .newest_last = true, .shade = palette().surface_sunken}, [&] {
            for (const ChatLine* line : lines_of(state))
                ui.part(std::to_string(line->number), [&] { bubble(ui, *line); });
        });
    });
}

void message_line(Ui& ui, const WindowState& state, View& view) {
    struct Line {
        std::string text, sent;
        std::size_t wish = 0;
    };
    Line& line = ui.keep<Line>("message");
    if (state.outcome(line.wish) == Outcome::done) {
        if (line.text.starts_with(line.sent)) line.text.erase(0, line.sent.size());
        line.wish = 0;
    }
    const bool waits = state.waits_for(line.wish);
    ui.row([&] {
        const double side = 40;
        const auto field = text_field(ui, line.text,
                                      {.name = "chat",
                                       .hint = to_whom(state, "Сообщение специалисту…", "Сообщение всем специалистам…"),
                                       .width = ui.width() - ui.gap - side,
                                       .limit = longest_message});
        const bool blank = trim(line.text).empty();
        const bool pressed = button(ui, {.kind = ButtonKind::primary,
                                         .enabled = !blank && !waits,
                                         .icon = Icon::send,
                                         .width = side,
                                         .name = "send",
                                         .hint = "Отправить"});
        if (!pressed && (!field.submitted || blank || waits)) return;
        line.sent = line.text;
        view.done.send({.command = command::ChatSend{line.text},
                        .unsent = "Сообщение не отправлено: нет связи со службой — текст остался в поле, повторите "
                                  "позже",
                        .wish = &line.wish});
    });
}

// The disk may be slow, so this runs on a thread of its own.
Result<Bytes> read_for_specialist(const std::filesystem::path& path) {
    std::error_code error;
    const bool is_file = std::filesystem::is_regular_file(path, error);
    auto content = is_file ? platform::read_plain_file(path, largest_file + 1) : fail("not a file");
    if (!content) return fail("Не удалось прочитать файл — проверьте, что он доступен, и отправьте снова");
    if (content->empty() || content->size() > largest_file)
        return fail("Файл пустой или больше 700 КБ — выберите другой файл");
    return content;
}

// To somebody who may take them.
bool may_give_files(const WindowState& state) {
    return std::ranges::any_of(state.sessions, [](const Session& session) {
        return allows(session.rights, proto::policy::Action::files_out);
    });
}

struct ChosenFile {
    std::filesystem::path path;
    Instant session;  // when that began: whoever comes in the next one isn't meant
};

void file_button(Ui& ui, const WindowState& state, View& view) {
    auto& waiting = ui.keep<std::deque<ChosenFile>>("files");
    auto& reading = ui.keep<std::shared_future<Result<Bytes>>>("reading");
    auto& file = ui.keep<ChosenFile>("file");
    const auto choose = [&waiting, session = state.in_session_since](const std::string& path) {
        waiting.push_back({path, session});
    };
    if (button(ui, {.text = to_whom(state, "Отправить файл специалисту (до 700 КБ)",
                                    "Отправить файл всем специалистам (до 700 КБ)"),
                    .enabled = !reading.valid(),
                    .icon = Icon::paperclip,
                    .width = ui.width(),
                    .height = 36,
                    .name = "file"}))
        pick_file(ui, choose);
    std::ranges::for_each(ui.window.take_dropped_files(), choose);
    if (!reading.valid() && !waiting.empty()) {
        file = std::move(waiting.front());
        waiting.pop_front();
        reading = std::async(std::launch::async, read_for_specialist, file.path);
    }
    const auto content = finished(ui, reading);
    if (!content) return;
    ui.window.repaint_after(0);  // the shell sends it then
    if (file.session != state.in_session_since) return view.status.error(ui, "Файл не отправлен");
    if (*content) {
        const std::string name = file.path.filename();
        view.done.send({.command = command::FileToSpecialist{name, **content},
                        .sent = filled("Отправляю файл {}…", name),
                        .unsent = "Файл не отправлен"});
    } else {
        write_log(content->error().text);
        view.status.error(ui, of_service(content->error().text));
    }
}

}  // namespace

void chat_panel(Ui& ui, const WindowState& state, View& view, double height) {
    const bool files = state.files_receive && may_give_files(state);
    Frame frame = panel_frame();
    frame.margin = {16, 12, 16, 12};
    frame.height = height;
    ui.frame(frame, [&] {
        ui.gap = 8;
        title_and_copy(ui, state, view);
        const double below = ui.gap + 40 + (files ? ui.gap + 36 : 0);
        messages(ui, state, files, std::max(ui.height() - below, 0.0));
        message_line(ui, state, view);
        if (files) file_button(ui, state, view);
    });
    if (state.unread == 0 || !ui.window.isVisible() || ui.window.isMinimized()) return;
    view.done.saw_chat = true;
    ui.window.repaint_after(0);
}

}  // namespace qz::desktop
