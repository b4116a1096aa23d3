/*
 * Puts Qt's own text widgets into an interface that is described again for each frame. place_edit
 * finds the widget by id in window.edits, makes it on first use, then brings its font, colours,
 * place and mask up to date. place_reader builds on it to show fixed text in a read-only widget.
 * The widgets outlive the frame, so the cursor and what is marked stay with them.
 */
#include "ui/edit.h"

#include <QLineEdit>
#include <QPlainTextEdit>

#include "ui/paint.h"

namespace qz::ui {
namespace {

template <class Widget>
void prepare(Window& window, Widget* widget) {
    widget->installEventFilter(&window);
    QObject::connect(widget, &Widget::textChanged, &window, [&window] { window.repaint_after(0); });
}

void make(Ui& ui, Edit& edit, bool lines) {
    if (lines) {
        edit.lines = new QPlainTextEdit(&ui.layer());
        prepare(ui.window, edit.lines);
        // The viewport is a widget of its own and gets the mouse events, so a filter on the text
        // edit alone would miss them.
        edit.lines->viewport()->installEventFilter(&ui.window);
        edit.lines->setFrameShape(QFrame::NoFrame);
        edit.lines->viewport()->setAutoFillBackground(false);
        edit.lines->document()->setDocumentMargin(0);
        edit.lines->setTabChangesFocus(true);
        edit.lines->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    } else {
        edit.line = new QLineEdit(&ui.layer());
        prepare(ui.window, edit.line);
        edit.line->setFrame(false);
        // The handler holds a reference to the entry in window.edits, so that entry must stay in
        // place while the widget lives. It only raises a flag, which text_field takes and clears.
        QObject::connect(edit.line, &QLineEdit::returnPressed, &ui.window, [&edit, &window = ui.window] {
            edit.submitted = true;
            window.repaint_after(0);
        });
    }
}

void dress(QWidget& widget, const QFont& font, const QColor& colour) {
    if (widget.font() != font) widget.setFont(font);
    const Palette& colours = palette();
    QPalette dress = widget.palette();
    dress.setColor(QPalette::Base, Qt::transparent);
    dress.setColor(QPalette::Text, colour);
    dress.setColor(QPalette::PlaceholderText, colours.text_muted);
    dress.setColor(QPalette::Highlight, faded(colours.accent, 0.28));
    dress.setColor(QPalette::HighlightedText, colour);
    if (dress != widget.palette()) widget.setPalette(dress);
}

}  // namespace

Edit& place_edit(Ui& ui, Id id, const QRectF& inner, bool lines, bool enabled, const Font& font, const QColor& colour) {
    Window& window = ui.window;
    Edit& edit = window.edits[id];
    // The same id can change between one line and several. The old widget goes once the event loop
    // runs again, and the emptied entry lets the next step build the other kind.
    if (edit.widget() && bool(edit.lines) != lines) {
        edit.widget()->deleteLater();
        edit = {};
    }
    if (!edit.widget()) make(ui, edit, lines);
    edit.last_frame = window.frame_number;
    QWidget& widget = *edit.widget();
    dress(widget, qt_font(font, window.zoom), colour);

    const auto pixels = [&](const QRectF& rect) {
        return QRectF(rect.topLeft() * window.zoom, rect.size() * window.zoom).toRect();
    };
    // Both are in pixels. With zoom 1.5, an inner rect at (10, 20) of 100 by 30 becomes (15, 30)
    // of 150 by 45. If the clip starts 40 pixels down, the mask, counted from the widget's own
    // corner, starts at 10.
    const QRect place = pixels(inner), visible = place & pixels(ui.clip());
    if (widget.geometry() != place) widget.setGeometry(place);
    if (visible.isEmpty())
        widget.setMask(QRect(-1, -1, 1, 1));  // unseen, but it keeps the keyboard
    else if (visible != place)
        widget.setMask(visible.translated(-place.topLeft()));
    else if (!widget.mask().isEmpty())
        widget.clearMask();
    // Qt would hand the focus on from field to field, and a screen reader would read them all.
    if (widget.hasFocus() && !enabled) window.focus(0);
    widget.setEnabled(enabled);
    widget.show();
    return edit;
}

void place_reader(Ui& ui, const Text& text, const QRectF& place, const Style& style) {
    const Id id = ui.id("reader " + std::string(text.source()));
    // There may be hundreds of them in a list.
    if (!place.intersects(ui.clip()) && ui.window.focused != id) {
        ui.tell(text.source(), place, QAccessible::StaticText, text.shown());
        return;
    }
    const double line = measure(ui, QStringLiteral("A"), style.font).height();
    const QSizeF size = measure(ui, text.shown(), style.font, place.width());
    const bool lines = size.height() > 1.5 * line;
    // QLineEdit keeps 2 pixels free at each side of its text. The rect grows by as much, divided
    // by the zoom because it is in unscaled units, so the letters start at place.left().
    const double own_margin = lines ? 0 : 2 / ui.window.zoom;
    const QRectF inner(place.left() - own_margin, place.top() + (place.height() - size.height()) / 2,
                       place.width() + 2 * own_margin, size.height());
    Edit& edit = place_edit(ui, id, inner, lines, true, style.font, style.colour);
    const QString shown = lines ? edit.lines->toPlainText() : edit.line->text();
    if (lines) {
        edit.lines->setReadOnly(true);
        edit.lines->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        if (shown != text.shown()) edit.lines->setPlainText(text.shown());
    } else {
        edit.line->setReadOnly(true);
        // Setting an equal text would drop what is marked. After setText the cursor is at the end,
        // and a long text would show its tail.
        if (shown != text.shown()) edit.line->setText(text.shown()), edit.line->setCursorPosition(0);
    }
    ui.interact("reader " + std::string(text.source()), inner,
                {.role = QAccessible::StaticText, .label = text.shown(), .edit = edit.widget()});
}

}  // namespace qz::ui
