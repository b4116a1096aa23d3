#include "desktop/screens/diagnostics.h"

#include <fmt/ranges.h>

#include <QGuiApplication>
#include <QScreen>

#include "base/product.h"
#include "desktop/screens/settings.h"
#include "platform/machine.h"

namespace qz::desktop {
namespace {

using namespace ui;

struct Draft {
    std::vector<ReportLine> report;  // of the moment in which it was asked for
    ReportChoice choice;
    std::string text;
};

Draft new_draft(const WindowState& state) {
    const QScreen* screen = QGuiApplication::primaryScreen();
    const QSizeF pixels = QSizeF(screen->size()) * screen->devicePixelRatio();
    Draft draft{.report = diagnostics(state, int(pixels.width()), int(pixels.height()))};
    draft.text = report_text(draft.report, draft.choice);
    return draft;
}

void choose_lines(Ui& ui, Draft& draft) {
    const auto box = [&](const Text& text, bool& on) {
        if (!check_box(ui, text, on)) return;
        on = !on;
        draft.text = report_text(draft.report, draft.choice);
    };
    ui.row([&] {
        ui.gap = 16;
        ui.column(0, [&] {
            box("Окружение и экран", draft.choice.environment);
            box("Состояние связи", draft.choice.link);
        });
        ui.column(0, [&] {
            (void)check_box(ui, "Категории событий", false, false);  // the report has none
            box("Включить локальные IP", draft.choice.local_addresses);
        });
    });
}

}  // namespace

std::vector<ReportLine> diagnostics(const WindowState& state, int screen_width, int screen_height) {
    using text::format, text::tr;
    const auto folder = platform::variable("QZ_CLIENT_DIR") ? "задан (путь скрыт)" : "по умолчанию (путь скрыт)";
    const auto link = !state.linked         ? "ожидание службы; состояние сервера неизвестно"
                      : state.server_online ? "служба на связи, сервер доступен"
                                            : "служба на связи, сервер недоступен";
    const auto port = !state.linked ? "неизвестен" : state.listening ? "включён" : "выключен";
    auto addresses = state.lan_addresses;
    if (addresses.size() > 16) addresses.resize(16);
    const auto shown = state.linked && !addresses.empty() ? fmt::format("{}", fmt::join(addresses, ", "))
                                                          : std::string(tr("не получены"));
    return {{ReportLine::always, std::string(tr("Q-Zandrel Client — диагностика"))},
            {ReportLine::always, format("Версия окна: {}", product::client.version)},
            {ReportLine::always, std::string(tr("Версия запущенной службы: не сообщается"))},
            {ReportLine::environment, format("ОС: {}", platform::system_name())},
            {ReportLine::environment, format("Основной экран: {}×{} px", screen_width, screen_height)},
            {ReportLine::environment, format("QZ_CLIENT_DIR: {}", tr(folder))},
            {ReportLine::link, format("Связь: {}", tr(link))},
            {ReportLine::local_addresses, format("Локальная сеть: {}", shown)},
            {ReportLine::link, format("UDP: {}; приём: {}", state.listening_port, tr(port))},
            {ReportLine::always,
             std::string(tr("Локальные IP могут раскрывать устройство сети; проверьте отчёт перед отправкой."))}};
}

std::string report_text(const std::vector<ReportLine>& report, const ReportChoice& choice) {
    std::vector<std::string_view> lines;
    for (const ReportLine& line : report) {
        if (line.kind == ReportLine::local_addresses && !choice.local_addresses)
            lines.push_back(text::tr("Локальная сеть: [локальные IP исключены]"));
        else if (line.kind == ReportLine::always ||
                 (line.kind == ReportLine::environment ? choice.environment : choice.link))
            lines.push_back(line.text);
    }
    return fmt::format("{}", fmt::join(lines, "\n"));
}

void diagnostics_card(Ui& ui, const WindowState& state, View& view) {
    card(ui, Icon::pulse, "Диагностический отчёт",
         "Техническая сводка о состоянии службы и сети для обращения в поддержку", [&] {
             auto& draft = ui.keep<std::optional<Draft>>("draft");
             auto& saving = ui.keep<std::shared_future<bool>>("saving");
             if (const auto saved = finished(ui, saving)) {
                 if (*saved)
                     view.status.success(ui, "Текст сохранён");
                 else
                     view.status.error(ui, "Не удалось сохранить текст");
             }
             if (!draft) {
                 show_if_looked_for(ui, view, SupportCard::diagnostics, "report");
                 if (button(ui, {.text = "Подготовить предпросмотр", .width = ui.width(), .name = "report"})) {
                     draft = new_draft(state);
                     view.looked_for = SupportCard::diagnostics;
                 }
                 return;
             }
             label(ui,
                   "Категории меняют черновик заново. После выбора удалите лишние номера/пути вручную. Секреты не "
                   "добавляйте.",
                   note());
             choose_lines(ui, *draft);
             text_field(
                 ui, draft->text,
                 {.name = "report-text", .label = "Диагностический отчёт", .height = 220, .points = 13, .lines = true});
             show_if_looked_for(ui, view, SupportCard::diagnostics, "copy-report");
             if (button(ui, {.text = "Скопировать этот текст",
                             .icon = Icon::copy,
                             .width = ui.width(),
                             .name = "copy-report"})) {
                 if (copy_text(draft->text))
                     view.status.success(ui, "Диагностика скопирована");
                 else
                     view.status.error(ui, "Не удалось скопировать диагностику");
             }
             if (button(ui, {.text = "Сохранить этот текст",
                             .enabled = !saving.valid(),
                             .icon = Icon::download,
                             .width = ui.width()}))
                 save_file(ui, "qzandrel-diagnostics.txt", "Text", "txt",
                           [&saving, text = draft->text](const std::string& file) {
                               saving = std::async(std::launch::async, [=] { return save_text(file, text); });
                           });
             if (button(ui, {.text = "Закрыть без экспорта", .kind = ButtonKind::link, .height = 28})) draft.reset();
         });
}

}  // namespace qz::desktop
