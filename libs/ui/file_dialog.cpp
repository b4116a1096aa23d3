/*
 * Opens Qt's file dialogs without blocking and hands the chosen path to a callback. pick_file and
 * save_file set up a dialog and leave the rest to open, which allows one at a time and keeps
 * window.file_dialog true while one is there. In QA mode an environment variable can answer in the
 * dialog's place.
 */
#include "ui/file_dialog.h"

#include <QFileDialog>
#include <QPointer>

#include "base/text.h"
#include "platform/places.h"
#include "ui/bridge.h"
#include "ui/ui.h"

namespace qz::ui {
namespace {

void open(Window& window, QFileDialog* dialog, Chosen then) {
    static QPointer<QWidget> last;
    if (last) last->close();
    last = dialog;
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    window.file_dialog = true;
    QObject::connect(dialog, &QObject::destroyed, &window, [&window, dialog] {
        // When B replaces A, A may be destroyed after B is already in `last`; the flag must then
        // stay true. When the current dialog goes, Qt has already cleared the QPointer, so `!last`
        // holds.
        if (!last || last == dialog) window.file_dialog = false;  // else another one is open
    });
    QObject::connect(dialog, &QFileDialog::fileSelected, &window, [&window, then](const QString& path) {
        if (trim(path.toStdString()).empty()) return;
        then(path.toStdString());
        window.repaint_after(0);
    });
    dialog->show();
    dialog->activateWindow();
}

// A test has no hand for the dialog.
bool answered_by_test(const char* variable, const Chosen& then) {
    const auto path = qa_mode() ? platform::variable(variable) : std::nullopt;
    if (path && !trim(*path).empty()) then(*path);
    // A variable that is set but blank still counts as an answer: no dialog opens and `then` is
    // not called, as if the person had cancelled.
    return path.has_value();
}

}  // namespace

void pick_file(Ui& ui, Chosen then) {
    if (answered_by_test("QZ_UI_FILE", then)) return;
    auto* dialog = new QFileDialog(nullptr, {}, {}, Text("Все файлы").shown() + QStringLiteral(" (*)"));
    dialog->setFileMode(QFileDialog::ExistingFile);
    open(ui.window, dialog, std::move(then));
}

void save_file(Ui& ui, const std::string& suggested, const Text& kind, const std::string& extension, Chosen then) {
    if (answered_by_test("QZ_UI_SAVE", then)) return;
    auto* dialog = new QFileDialog(nullptr, {}, {},
                                   QStringLiteral("%1 (*.%2)").arg(kind.shown(), QString::fromStdString(extension)));
    dialog->setAcceptMode(QFileDialog::AcceptSave);
    dialog->setDefaultSuffix(QString::fromStdString(extension));
    dialog->selectFile(QString::fromStdString(suggested));
    open(ui.window, dialog, std::move(then));
}

}  // namespace qz::ui
