#include "ui/application.h"

#include <QFontDatabase>
#include <QLibraryInfo>

#include "text/text.h"
#include "ui/paint.h"

namespace qz::ui {
namespace {

int& prepared(int& argc) {
    // On Wayland of its own, a program can't say where its windows are.
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "xcb");
    qputenv("QT_LINUX_ACCESSIBILITY_ALWAYS_ON", "1");  // else a screen reader that starts later finds nothing
    QApplication::setStyle(QStringLiteral("Fusion"));
    return argc;
}

}  // namespace

Application::Application(int& argc, char** argv) : QApplication(prepared(argc), argv) {
    setQuitOnLastWindowClosed(false);
    for (const char* face : {"400Regular", "500Medium", "600SemiBold"})
        QFontDatabase::addApplicationFont(QStringLiteral(":/fonts/Onest_%1.ttf").arg(QLatin1StringView(face)));
    setFont(qt_font({14}));
    if (text::language() == text::Language::russian &&
        own_texts_.load(QStringLiteral("qtbase_ru"), QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        installTranslator(&own_texts_);
    install_accessibility();
}

}  // namespace qz::ui
