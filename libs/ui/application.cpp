#include "ui/application.h"

#include <QFontDatabase>
#include <QLibraryInfo>
#include <QPainter>
#include <QProxyStyle>
#include <QStyleOption>
#include <QToolTip>
#include <QTranslator>

#include "text/text.h"
#include "ui/paint.h"

namespace qz::ui {
namespace {

struct Looks : QProxyStyle {
    Looks() : QProxyStyle(QStringLiteral("Fusion")) {}
    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* more) const override {
        return hint == SH_ToolTip_WakeUpDelay ? 550 : QProxyStyle::styleHint(hint, option, widget, more);
    }
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override {
        return metric == PM_ToolTipLabelFrameWidth ? 6 : QProxyStyle::pixelMetric(metric, option, widget);
    }
    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                       const QWidget* widget) const override {
        if (element != PE_PanelTipLabel) return QProxyStyle::drawPrimitive(element, option, painter, widget);
        painter->setPen(palette().border_strong);
        painter->setBrush(palette().surface);
        painter->drawRect(option->rect.adjusted(0, 0, -1, -1));
    }
};

// Qt's own, in menus of text fields and in file dialogs. It knows their English itself.
struct OwnTexts : QTranslator {
    using QTranslator::QTranslator;
    QString translate(const char* context, const char* english, const char* hint, int count) const override {
        return text::language() == text::Language::english ? QString()
                                                           : QTranslator::translate(context, english, hint, count);
    }
};

int& prepared(int& argc) {
    // It would start the program once more at the next sign-in, as if the person had asked for its window.
    QApplication::setAttribute(Qt::AA_DisableSessionManager);
    // On Wayland of its own, a program can't say where its windows are.
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "xcb");
    qputenv("QT_LINUX_ACCESSIBILITY_ALWAYS_ON", "1");  // else a screen reader that starts later finds nothing
    QApplication::setStyle(new Looks);
    return argc;
}

}  // namespace

Application::Application(int& argc, char** argv) : QApplication(prepared(argc), argv) {
    setQuitOnLastWindowClosed(false);
    for (const char* face : {"400Regular", "500Medium", "600SemiBold"})
        QFontDatabase::addApplicationFont(QStringLiteral(":/fonts/Onest_%1.ttf").arg(QLatin1StringView(face)));
    setFont(qt_font({14}));
    auto* texts = new OwnTexts(this);
    (void)texts->load(QStringLiteral("qtbase_ru"), QLibraryInfo::path(QLibraryInfo::TranslationsPath));
    installTranslator(texts);
    setWindowIcon(app_icon());
    install_accessibility();
}

void dress_dialogs() {
    static const Palette* dressed = nullptr;
    const Palette& colours = palette();
    if (std::exchange(dressed, &colours) == &colours) return;
    QPalette dress(colours.surface, colours.window_bg);
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::ToolTipText}) {
        dress.setColor(role, colours.text_strong);
        dress.setColor(QPalette::Disabled, role, colours.disabled_text);
    }
    dress.setColor(QPalette::Base, colours.control_bg);
    dress.setColor(QPalette::AlternateBase, colours.surface_sunken);
    dress.setColor(QPalette::ToolTipBase, colours.surface);
    dress.setColor(QPalette::PlaceholderText, colours.text_muted);
    dress.setColor(QPalette::Highlight, colours.accent);
    dress.setColor(QPalette::HighlightedText, Qt::white);
    dress.setColor(QPalette::Link, colours.accent_text);
    QApplication::setPalette(dress);
    QToolTip::setPalette(dress);
}

}  // namespace qz::ui
