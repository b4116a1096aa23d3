#include "ui/file_dialog.h"

#include <QFileDialog>

#include "base/text.h"
#include "platform/places.h"
#include "ui/bridge.h"
#include "ui/ui.h"

namespace qz::ui {
namespace {

std::optional<std::string> unless_blank(std::string path) {
    return trim(path).empty() ? std::nullopt : std::optional(std::move(path));
}

template <class Ask>
std::optional<std::string> with_dialog(Ui& ui, const Ask& ask) {
    ui.window.file_dialog = true;
    const QString chosen = ask();
    ui.window.file_dialog = false;
    return unless_blank(chosen.toStdString());
}

}  // namespace

std::optional<std::string> pick_file(Ui& ui) {
    if (qa_mode())
        if (const auto path = unless_blank(platform::variable("QZ_UI_FILE").value_or(""))) return path;
    return with_dialog(ui, [&] {
        return QFileDialog::getOpenFileName(&ui.window, {}, {}, Text("Все файлы").shown() + QStringLiteral(" (*)"));
    });
}

std::optional<std::string> save_file(Ui& ui, const std::string& suggested, const Text& kind,
                                     const std::string& extension) {
    if (qa_mode())
        if (auto path = platform::variable("QZ_UI_SAVE")) return unless_blank(std::move(*path));
    QFileDialog dialog(&ui.window, {}, {},
                       QStringLiteral("%1 (*.%2)").arg(kind.shown(), QString::fromStdString(extension)));
    dialog.setAcceptMode(QFileDialog::AcceptSave);
    dialog.setDefaultSuffix(QString::fromStdString(extension));
    dialog.selectFile(QString::fromStdString(suggested));
    return with_dialog(
        ui, [&] { return dialog.exec() == QDialog::Accepted ? dialog.selectedFiles().value(0) : QString(); });
}

}  // namespace qz::ui
