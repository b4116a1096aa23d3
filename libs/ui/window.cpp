#include "ui/window.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <algorithm>
#include <cmath>

#include "ui/application.h"
#include "ui/ui.h"

namespace qz::ui {

Id id_of(Id scope, std::string_view name) {
    return (scope * 0x9e3779b97f4a7c15u) ^ (std::hash<std::string_view>()(name) | 1);  // never 0 at the top
}

bool Item::takes_focus() const {
    const bool only_pointer =
        role == QAccessible::TitleBar || role == QAccessible::ScrollBar || role == QAccessible::Notification;
    return (enabled || first) && (edit || (reacts && !only_pointer) || role == QAccessible::Pane);
}

QWidget* Edit::widget() const { return line ? static_cast<QWidget*>(line) : lines; }

Window::Window(QSizeF points, double zoom) : QWidget(nullptr, Qt::Window | Qt::FramelessWindowHint), zoom(zoom) {
    setFixedSize((points * zoom).toSize());
    setFocusPolicy(Qt::StrongFocus);
    setFocus();  // else the first text field starts with it
    clock_.start();
    timer_.setSingleShot(true);
    timer_.setTimerType(Qt::PreciseTimer);
    connect(&timer_, &QTimer::timeout, this, [this] { frame(); });
    repaint_after(0);
}

void Window::repaint_after(double seconds) {
    if (drawing_ && (!isVisible() || isMinimized())) return;
    const double due = double(clock_.nsecsElapsed()) / 1e9 + std::max(seconds, 0.0);
    if (timer_.isActive() && due_ <= due) return;
    due_ = due;
    timer_.start(int(std::ceil(std::max(seconds, 0.0) * 1000)));
}

void Window::wake() {
    if (woken_.test_and_set()) return;
    const auto soon = [this] {
        woken_.clear();
        repaint_after(0);
    };
    QMetaObject::invokeMethod(this, soon, Qt::QueuedConnection);
}

void Window::frame() {
    if (running_ || !draw) return;  // a window that comes up draws its first frame at once
    running_ = true;
    if (before_frame) before_frame();
    dress_dialogs();
    now = double(clock_.nsecsElapsed()) / 1e9;
    events = std::exchange(waiting_, {});
    const bool again = !events.empty() || pressed_;  // what input changed shows only in the next picture
    follow_pointer();

    Layer*& base = layers_[0];
    if (!base) base = new Layer(*this);
    base->setGeometry(rect());
    Ui ui(*this);
    for (int tries = 4; tries > 0; --tries) {
        settled_ = true;
        drawn_.clear();
        used_ids_.clear();
        pointed_at = 0;
        drawing_ = true;
        ui.on_layer(*base, 0, [&] { draw(ui); });
        drawing_ = false;
        if (settled_) break;
        end_input();
    }
    end_input();
    show_layers();
    ++frame_number;
    running_ = false;
    if (again || !waiting_.empty()) repaint_after(0);
}

void Window::end_input() {
    events.clear();
    clicked_.clear();
    drag_started_ = pressed_ = 0;
}

void Window::show_layers() {
    std::erase_if(edits, [&](const auto& entry) {
        QWidget* widget = entry.second.widget();
        if (entry.second.last_frame == frame_number) return false;
        if (widget->hasFocus()) setFocus();
        widget->hide();
        widget->disconnect();
        widget->deleteLater();
        return true;
    });
    if (now > alerted_at_ + 10) alerts_.clear();
    std::ranges::copy(alerts_, std::back_inserter(drawn_.front()->items));
    bool covered = false;
    for (auto layer = drawn_.rbegin(); layer != drawn_.rend(); ++layer) {
        (*layer)->covered_ = covered;
        if (covered)
            for (Item& item : (*layer)->items) item.enabled = item.first = false;
        covered |= (*layer)->modal;
    }
    for (Layer* layer : drawn_) layer->show_new();
    if (drawn_ != stacked_) {
        for (Layer* layer : stacked_)
            if (!std::ranges::count(drawn_, layer)) {
                layer->hide();
                layer->items.clear();
            }
        for (Layer* layer : drawn_) {
            layer->show();
            layer->raise();
        }
        stacked_ = drawn_;
    }
    const Item* item = find(focused);
    if (focused && (!item || !item->takes_focus())) focus(0);
}

// What the pointer did counts for what lay under it in the picture that the person saw.
void Window::follow_pointer() {
    const auto under = [this] {
        const Item* item = pointer_layer_ && pointer_layer_->isVisibleTo(this) ? pointer_layer_->at(pointer_) : nullptr;
        return item ? item->id : 0;
    };
    for (const Event& event : events) {
        if (!event.layer) continue;
        pointer_layer_ = event.kind == Event::Kind::leave ? nullptr : event.layer;
        pointer_ = event.at;
        const Id item = under();
        switch (event.kind) {
            case Event::Kind::press:
                if (event.button == Qt::LeftButton) active = item;
                pressed_at_ = event.at;
                break;
            case Event::Kind::release:
                if (event.button != Qt::LeftButton) break;
                if (active && active == item) clicked_.push_back(last_clicked_ = active);
                active = 0;
                break;
            case Event::Kind::move:
                if (active && (event.at - pressed_at_).manhattanLength() > 4) drag_started_ = active;
                break;
            default:
                break;
        }
    }
    hovered = under();
}

void Window::drop(const std::string& path) { push({.kind = Event::Kind::drop, .path = path}); }

std::vector<std::string> Window::take_dropped_files() {
    std::vector<std::string> files;
    std::erase_if(events, [&](const Event& event) {
        if (event.kind == Event::Kind::drop) files.push_back(event.path);
        return event.kind == Event::Kind::drop;
    });
    return files;
}

bool Window::typing() const {
    const auto edit = edits.find(focused);
    return edit != edits.end() && !edit->second.widget()->property("readOnly").toBool();
}

void Window::press(Id id) {
    pressed_ = id;
    repaint_after(0);
}

void Window::focus(Id id) {
    focused = id;
    if (!id) last_clicked_ = 0;
    const auto edit = edits.find(id);
    (edit == edits.end() ? this : edit->second.widget())->setFocus(Qt::TabFocusReason);
    repaint_after(0);
}

void Window::alert(const QString& text) {
    const Id id = id_of(id_of(0, "alerts"), std::to_string(++alert_count_));
    alerts_.push_back({.id = id, .role = QAccessible::Notification, .label = text, .visible = {0, 0, 1, 1}});
    alerted_at_ = now;
    repaint_after(0);
}

const Item* Window::find(Id id) const {
    for (const Layer* layer : stacked_)
        if (const Item* item = layer->find(id)) return item;
    return nullptr;
}

QRect Window::place_of(const QString& button) const {
    for (const Layer* layer : stacked_)
        for (const Item& item : layer->items)
            if (item.name == button && item.enabled && item.visible == item.rect)
                return QRectF(item.rect.topLeft() * zoom, item.rect.size() * zoom).toRect().translated(layer->pos());
    return {};
}

void Window::push(Event event) {
    waiting_.push_back(std::move(event));
    repaint_after(0);
}

bool Window::focusNextPrevChild(bool next) {
    std::vector<Id> stops;
    for (const bool first : {true, false})
        for (const Layer* layer : stacked_)
            for (const Item& item : layer->items)
                if (item.takes_focus() && item.first == first) stops.push_back(item.id);
    if (stops.empty()) return true;
    const auto here = std::ranges::find(stops, focused ? focused : last_clicked_);
    const std::size_t count = stops.size(), index = std::size_t(here - stops.begin());
    focus(stops[here == stops.end() ? (next ? 0 : count - 1) : (index + (next ? 1 : count - 1)) % count]);
    return true;
}

bool Window::eventFilter(QObject* object, QEvent* event) {
    if (event->type() == QEvent::MouseButtonPress)  // Qt itself does this only for a real mouse
        static_cast<QWidget*>(object)->setFocus(Qt::MouseFocusReason);
    // What the person only reads stays where it is: the page around it scrolls.
    auto* lines = qobject_cast<QPlainTextEdit*>(
        object->isWidgetType() && !object->inherits("QPlainTextEdit") ? object->parent() : object);
    if (event->type() == QEvent::Wheel && (!lines || lines->isReadOnly())) {
        event->ignore();
        return true;
    }
    if (event->type() == QEvent::FocusOut && lines && lines->isReadOnly()) {  // a single line does so by itself
        const auto reason = static_cast<QFocusEvent*>(event)->reason();
        if (reason != Qt::ActiveWindowFocusReason && reason != Qt::PopupFocusReason)
            lines->moveCursor(QTextCursor::Start);
    }
    if (event->type() == QEvent::FocusIn)
        for (const auto& [id, edit] : edits)
            if (edit.widget() == object) focused = id;
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut) repaint_after(0);
    return false;
}

void Window::showEvent(QShowEvent*) {
    frame_number == 0 ? frame() : repaint_after(0);  // never comes up blank
}

// Whatever depends on being seen, or on having the keyboard, is looked at in each frame.
void Window::hideEvent(QHideEvent*) { wake(); }

void Window::changeEvent(QEvent* event) {
    if (event->type() == QEvent::ActivationChange || event->type() == QEvent::WindowStateChange) wake();
}

// Among those of which one holds.
bool Window::choose_by_arrow(int key) {
    const bool back = key == Qt::Key_Up || key == Qt::Key_Left;
    const Item* here = find(focused);
    if (!back && key != Qt::Key_Down && key != Qt::Key_Right) return false;
    if (!here || !here->enabled || here->role != QAccessible::RadioButton) return false;
    std::vector<Id> choices;
    for (const Layer* layer : stacked_)
        for (const Item& item : layer->items)
            if (item.role == here->role && item.about == here->about && item.enabled) choices.push_back(item.id);
    if (back) std::ranges::reverse(choices);
    const auto next = std::ranges::find(choices, focused) + 1;
    focus(next == choices.end() ? choices.front() : *next);
    press(focused);
    return true;
}

void Window::keyPressEvent(QKeyEvent* event) {
    const int key = event->key() == Qt::Key_Enter ? Qt::Key_Return : event->key();
    if (choose_by_arrow(key)) return;
    push({.kind = Event::Kind::key, .key = key, .modifiers = event->modifiers() & ~Qt::KeypadModifier});
}

void Window::closeEvent(QCloseEvent* event) { event->setAccepted(may_close()); }

}  // namespace qz::ui
