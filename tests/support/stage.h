// A window for tests of what stands on it: frames run when the test says so, and a person's hand finds things by name.
#pragma once
#include <gtest/gtest.h>

#include <QTest>

#include "ui/kit.h"

namespace qz::test {

class Stage {
public:
    explicit Stage(std::function<void(ui::Ui&)> draw) : window({480, 724}, 1) {
        window.draw = std::move(draw);
        window.show();
        window.activateWindow();
        frames();
    }

    void frames(int count = 3) {
        QApplication::processEvents();
        for (int frame = 0; frame < count; ++frame) window.frame();
    }

    // By its name for tests or what it says; a missing one fails the test.
    const ui::Item& item(const char* name) { return *find(name).second; }
    QPointF middle(const char* name) {  // in the window
        const auto [layer, item] = find(name);
        return item->rect.center() + (layer ? layer->pos() : QPoint());
    }
    bool shows(const char* text) {
        return std::ranges::any_of(window.layers(), [&](const ui::Layer* layer) {
            return std::ranges::count(layer->items, QString::fromUtf8(text), &ui::Item::label) > 0;
        });
    }

    void click(const char* name) { click(middle(name)); }
    void click(QPointF at) {
        mouse(QEvent::MouseButtonPress, at);
        mouse(QEvent::MouseButtonRelease, at);
        frames();
    }
    // To whatever lies there on top.
    void mouse(QEvent::Type type, QPointF at) {
        QWidget* target = window.childAt(at.toPoint());
        ASSERT_TRUE(target);
        QMouseEvent event(type, target->mapFrom(&window, at), window.mapToGlobal(at),
                          type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton, {}, {});
        QApplication::sendEvent(target, &event);
    }
    void key(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(window.focusWidget(), key, modifiers);
        frames();
    }
    void type(const char* text) {
        QTest::keyClicks(window.focusWidget(), QString::fromUtf8(text));
        frames();
    }

    ui::Window window;

private:
    std::pair<const ui::Layer*, const ui::Item*> find(const char* name) {
        for (const ui::Layer* layer : window.layers())
            for (const ui::Item& item : layer->items)
                if (item.name == QString::fromUtf8(name) || item.label == QString::fromUtf8(name))
                    return {layer, &item};
        ADD_FAILURE() << name << " isn't shown";
        static const ui::Item none;
        return {nullptr, &none};
    }
};

}  // namespace qz::test
