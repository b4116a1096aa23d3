// What a screen reader finds: each layer lists what the last frame drew; text fields are Qt's own.
#include <QAccessibleWidget>
#include <QPointer>
#include <algorithm>
#include <map>

#include "ui/window.h"

namespace qz::ui {
namespace {

class ItemAccess : public QAccessibleInterface, public QAccessibleActionInterface {
public:
    ItemAccess(Layer& layer, Id id) : layer_(&layer), id_(id) {}
    bool isValid() const override { return item(); }
    QObject* object() const override { return nullptr; }
    QWindow* window() const override { return layer_ ? layer_->window.windowHandle() : nullptr; }
    QAccessibleInterface* childAt(int, int) const override { return nullptr; }
    QAccessibleInterface* parent() const override { return QAccessible::queryAccessibleInterface(layer_); }
    QAccessibleInterface* child(int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface*) const override { return -1; }
    QString text(QAccessible::Text text) const override {
        if (!item()) return {};
        if (text == QAccessible::Description) return item()->hint;
        if (text != QAccessible::Name) return {};
        return item()->about.isEmpty() ? item()->label : item()->about + QStringLiteral(": ") + item()->label;
    }
    void setText(QAccessible::Text, const QString&) override {}
    QRect rect() const override {
        if (!item() || item()->visible.isEmpty()) return {};
        const double zoom = layer_->window.zoom;
        return {layer_->mapToGlobal((item()->visible.topLeft() * zoom).toPoint()),
                (item()->visible.size() * zoom).toSize()};
    }
    QAccessible::Role role() const override { return item() ? item()->role : QAccessible::NoRole; }
    QAccessible::State state() const override {
        QAccessible::State state;
        const Item* now = item();
        if (!now) {
            state.invalid = true;
            return state;
        }
        state.disabled = !now->enabled;
        state.offscreen = now->visible.isEmpty();
        state.focusable = now->takes_focus();
        state.focused = layer_->window.read() == id_;
        state.checkable = now->role == QAccessible::CheckBox || now->role == QAccessible::RadioButton;
        state.checked = state.checkable && now->checked;
        state.selected = !state.checkable && now->checked;
        return state;
    }
    void* interface_cast(QAccessible::InterfaceType type) override {
        const bool acts = type == QAccessible::ActionInterface && item() && item()->reacts;
        return acts ? static_cast<QAccessibleActionInterface*>(this) : nullptr;
    }
    QStringList actionNames() const override { return {pressAction()}; }
    void doAction(const QString&) override {
        if (item() && item()->enabled) layer_->window.press(id_);
    }
    QStringList keyBindingsForAction(const QString&) const override { return {}; }

private:
    const Item* item() const { return layer_ ? layer_->find(id_) : nullptr; }
    QPointer<Layer> layer_;
    Id id_;
};

class LayerAccess : public QAccessibleWidget {
public:
    explicit LayerAccess(Layer& layer) : QAccessibleWidget(&layer, QAccessible::Pane), layer_(layer) {}
    ~LayerAccess() override {
        for (const auto& [id, made] : made_) QAccessible::deleteAccessibleInterface(made);
    }
    QAccessible::Role role() const override { return layer_.role; }
    int childCount() const override { return int(layer_.items.size()); }
    QAccessibleInterface* child(int index) const override {
        if (index < 0 || index >= childCount()) return nullptr;
        const Item& item = layer_.items[std::size_t(index)];
        return item.edit ? QAccessible::queryAccessibleInterface(item.edit) : of(item.id);
    }
    int indexOfChild(const QAccessibleInterface* child) const override {
        for (int index = 0; index < childCount(); ++index)
            if (this->child(index) == child) return index;
        return -1;
    }
    QAccessibleInterface* childAt(int x, int y) const override {
        const QPointF point = layer_.mapFromGlobal(QPointF(x, y)) / layer_.window.zoom;
        for (int index = childCount() - 1; index >= 0; --index)
            if (layer_.items[std::size_t(index)].visible.contains(point)) return child(index);
        return nullptr;
    }
    QAccessibleInterface* of(Id id) const {
        auto& made = made_[id];
        if (!made) made = QAccessible::registerAccessibleInterface(new ItemAccess(layer_, id));
        return QAccessible::accessibleInterface(made);
    }

private:
    Layer& layer_;
    mutable std::map<Id, QAccessible::Id> made_;
};

// A countdown would be read out every second.
bool only_counts(QString before, QString now) {
    const auto is_digit = [](QChar letter) { return letter.isDigit(); };
    return before.removeIf(is_digit) == now.removeIf(is_digit);
}

}  // namespace

void install_accessibility() {
    QAccessible::installFactory([](const QString&, QObject* object) -> QAccessibleInterface* {
        auto* layer = dynamic_cast<Layer*>(object);
        return layer ? new LayerAccess(*layer) : nullptr;
    });
}

void tell_accessibility(Layer& layer, const std::vector<Item>& before) {
    if (!QAccessible::isActive()) return;
    auto* access = static_cast<LayerAccess*>(QAccessible::queryAccessibleInterface(&layer));
    const auto tell = [](auto event) { QAccessible::updateAccessibility(&event); };
    for (const Item& item : layer.items) {
        if (item.edit) continue;
        const auto old = std::ranges::find(before, item.id, &Item::id);
        if (old == before.end()) {
            tell(QAccessibleEvent(access->of(item.id), QAccessible::ObjectShow));
        } else if (old->checked != item.checked || old->enabled != item.enabled) {
            QAccessible::State changed;
            changed.checked = old->checked != item.checked;
            changed.disabled = old->enabled != item.enabled;
            tell(QAccessibleStateChangeEvent(access->of(item.id), changed));
        }
        if (old != before.end() && old->label != item.label && !only_counts(old->label, item.label))
            tell(QAccessibleEvent(access->of(item.id), QAccessible::NameChanged));
        Id& told = layer.window.memory<Id>(id_of(0, "told focus"));
        if (layer.window.read() == item.id && told != item.id) {
            told = item.id;
            tell(QAccessibleEvent(access->of(item.id), QAccessible::Focus));
        }
    }
}

}  // namespace qz::ui
