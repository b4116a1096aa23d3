/*
 * Passes Qt's mouse, wheel and leave events on to the window's queue and shows the picture last
 * drawn for the layer. Positions are divided by the window's zoom, so queued events and items
 * share the same unzoomed coordinates. A new picture is drawn apart from the shown one, and
 * show_new swaps the two only if they differ, then brings the cursor and accessibility up to date.
 * Item pointers handed out here point into the items list and hold only until it changes.
 */
#include <QDropEvent>
#include <QGraphicsOpacityEffect>
#include <QHelpEvent>
#include <QMimeData>
#include <QPainter>
#include <QToolTip>
#include <algorithm>

#include "ui/bridge.h"
#include "ui/window.h"

namespace qz::ui {

Layer::Layer(Window& window) : QWidget(&window), window(window) {
    setMouseTracking(true);
    setAcceptDrops(true);
}

void Layer::introduce(QAccessible::Role as, const QString& title) {
    role = as;
    if (accessibleName() != title) setAccessibleName(title);  // each call tells screen readers
}

// An effect is made on the first real fade and kept afterwards. At full opacity it is switched
// off, so the layer paints directly again. The cast relies on no other kind of effect being set on
// a layer.
void Layer::fade(double opacity) {
    auto* effect = static_cast<QGraphicsOpacityEffect*>(graphicsEffect());
    if (!effect && opacity >= 1) return;
    if (!effect) setGraphicsEffect(effect = new QGraphicsOpacityEffect);
    effect->setOpacity(opacity);
    effect->setEnabled(opacity < 1);
}

const Item* Layer::at(QPointF point) const {
    // Runs from the back, so of overlapping items the later one wins, and items that don't react
    // are looked through.
    for (auto item = items.rbegin(); item != items.rend(); ++item)
        if (item->reacts && item->visible.contains(point)) return &*item;
    return nullptr;
}

const Item* Layer::find(Id id) const {
    const auto item = std::ranges::find(items, id, &Item::id);
    return item == items.end() ? nullptr : &*item;
}

void Layer::show_new() {
    if (drawing_ != picture_) {
        std::swap(drawing_, picture_);
        update();
    }
    if (cursor().shape() != cursor_) setCursor(cursor_);
    tell_accessibility(*this, items_before_);
}

bool Layer::event(QEvent* event) {
    using Kind = Event::Kind;
    const auto pointer = [&](Kind kind) {
        const auto* mouse = static_cast<QSinglePointEvent*>(event);
        window.push({.kind = kind, .layer = this, .at = mouse->position() / window.zoom, .button = mouse->button()});
        return true;
    };
    switch (event->type()) {
        case QEvent::MouseMove:
            return pointer(Kind::move);
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick: {
            // A double click counts as another press, or fast clicking would lose every second
            // one. Pressing anything but an enabled, editable item clears the focus with 0.
            const Item* item = at(static_cast<QSinglePointEvent*>(event)->position() / window.zoom);
            window.focus(item && item->edit && item->enabled ? item->id : 0);
            return pointer(Kind::press);
        }
        case QEvent::MouseButtonRelease:
            return pointer(Kind::release);
        case QEvent::Leave:
            window.push({.kind = Kind::leave, .layer = this});
            return true;
        case QEvent::Wheel: {
            const auto* wheel = static_cast<QWheelEvent*>(event);
            // Qt reports 120 for one usual wheel notch, so 120 becomes 1.0 and a finer step of 60
            // becomes 0.5.
            window.push({.kind = Kind::wheel,
                         .layer = this,
                         .at = wheel->position() / window.zoom,
                         .notches = wheel->angleDelta().y() / 120.0});
            return true;
        }
        case QEvent::ToolTip: {
            const auto* help = static_cast<QHelpEvent*>(event);
            // Unlike at(), this ignores whether an item reacts, and an item without a hint doesn't
            // cover the hint of one beneath.
            const auto item = std::find_if(items.rbegin(), items.rend(), [&](const Item& item) {
                return !item.hint.isEmpty() && item.visible.contains(QPointF(help->pos()) / window.zoom);
            });
            if (item != items.rend() && !qa_mode())
                QToolTip::showText(help->globalPos(), QStringLiteral("<qt>%1</qt>").arg(item->hint.toHtmlEscaped()),
                                   this);
            else
                QToolTip::hideText();
            return true;
        }
        case QEvent::DragEnter: {
            auto* drag = static_cast<QDragEnterEvent*>(event);
            if (drag->mimeData()->hasUrls()) drag->acceptProposedAction();
            return true;
        }
        case QEvent::Drop: {
            auto* drop = static_cast<QDropEvent*>(event);
            for (const QUrl& url : drop->mimeData()->urls())
                if (url.isLocalFile()) window.drop(url.toLocalFile().toStdString());
            drop->acceptProposedAction();
            return true;
        }
        default:
            return QWidget::event(event);
    }
}

void Layer::paintEvent(QPaintEvent*) { QPainter(this).drawImage(0, 0, picture_); }

}  // namespace qz::ui
