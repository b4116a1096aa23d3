/*
 * Draws the frame around the content: window buttons, top bar, tabs, the change between screens,
 * and the logo and mascot. The controls follow one pattern: take a place, register it with
 * interact, ease hover and selection through animate, paint, and return what was clicked. They
 * don't store which tab or button is active; the caller passes that in each frame and acts on the
 * result. Only screen remembers something of its own, the name last shown and since when, which it
 * keeps in the Ui.
 */
#include "ui/chrome.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/text.h"
#include "platform/places.h"
#include "ui/labels.h"
#include "ui/paint.h"

namespace qz::ui {

// The whole value must be a number from 0.75 to 3; anything else gives 1 and is not moved to the
// nearest limit. So "1.5" is 1.5, while "5", "1.5x" and "1,5" are all 1: from_chars ignores the
// locale and stops at the comma.
double ui_scale() {
    const std::string wanted(trim(platform::variable("QZ_UI_SCALE").value_or("")));
    double scale = 0;
    const auto read = std::from_chars(wanted.data(), wanted.data() + wanted.size(), scale);
    const bool whole = read.ec == std::errc() && read.ptr == wanted.data() + wanted.size();
    return whole && scale >= 0.75 && scale <= 3 ? scale : 1;
}

bool title_button(Ui& ui, TitleButton button, double height) {
    const Palette& colours = palette();
    const bool close = button == TitleButton::close;
    const Text text = close ? "Закрыть" : "Свернуть";
    const QString name = close ? QStringLiteral("win-close") : QStringLiteral("win-minimize");
    const QRectF place = ui.take({46, height});
    const Response response =
        ui.interact(name.toStdString(), place,
                    {.role = QAccessible::Button, .label = text.shown(), .name = name, .hint = text.shown()});
    // Keyboard focus lights the button like the pointer does, as no focus ring is drawn here.
    const double hover = ui.animate(response.id, "hover", response.hovered || response.focused);
    draw_box(ui, place, {.fill = faded(close ? QColor(196, 43, 28) : colours.chrome_hover_bg, hover), .radius = 0});
    // Above the shade of a dialog, which is dark in both themes.
    const bool shaded = std::ranges::any_of(ui.window.layers(), &Layer::modal);
    const QColor colour = mix(shaded ? QColor(203, 213, 225) : colours.chrome_icon,
                              close ? QColor(Qt::white) : colours.chrome_icon_hover, hover);
    // The centre of a pixel: a line one wide drawn on a whole coordinate would spread over two
    // rows. With the middle at 16.5, the bar for minimising fills exactly 16 to 17.
    const QPointF middle(std::round(place.center().x()) + 0.5, std::round(place.center().y()) + 0.5);
    if (close) {
        ui.painter().setPen(QPen(colour, 1));
        ui.painter().drawLine(middle - QPointF(5, 5), middle + QPointF(5, 5));
        ui.painter().drawLine(middle - QPointF(5, -5), middle + QPointF(5, -5));
    } else {
        draw_box(ui, {middle.x() - 5, middle.y() - 0.5, 10, 1}, {.fill = colour, .radius = 0});
    }
    return response.clicked;
}

bool top_bar_button(Ui& ui, std::string_view name, Icon icon, const Text& hint, bool active) {
    const Palette& colours = palette();
    const QRectF place = ui.take({36, 34});
    const Response response = ui.interact(name, place,
                                          {.role = QAccessible::Button,
                                           .label = hint.shown(),
                                           .name = to_qt(name),
                                           .hint = hint.shown(),
                                           .checked = active});
    const double hover = ui.animate(response.id, "hover", response.hovered || response.focused);
    const double lit = ui.animate(response.id, "active", active);
    // An active button gets a box one pixel larger on each side beneath the hover one, so it stays
    // marked without the pointer.
    if (lit > 0) draw_box(ui, place.adjusted(-1, -1, 1, 1), {.fill = faded(colours.chrome_hover_bg, lit)});
    draw_box(ui, place, {.fill = faded(colours.chrome_hover_bg, hover)});
    draw_focus(ui, response, place.adjusted(3, 3, -3, -3), 4);
    // The stronger of the two lights the icon, and being active then draws it on towards the
    // accent colour.
    const QColor colour = mix(colours.chrome_icon, colours.chrome_icon_hover, std::max(hover, lit));
    draw_icon(ui, in_middle(place, {16, 16}), icon, mix(colour, colours.accent_text, lit));
    return response.clicked;
}

std::optional<int> tab_bar(Ui& ui, const std::vector<Tab>& tabs, int selected) {
    const Palette& colours = palette();
    const QRectF bar = ui.take({ui.width(), 38});
    // A selection that is out of range marks the first tab. With no tabs, the division below is
    // one of doubles and does no harm; the loop is skipped and nothing is chosen.
    if (selected < 0 || selected >= int(tabs.size())) selected = 0;
    double words = 0;
    for (const Tab& tab : tabs) words += measure(ui, tab.text.shown(), {14}).width();
    const double count = double(tabs.size());
    const double spare = (bar.width() - words) / count;
    // The room each tab gets beyond its text, in steps. In a bar of 500 with four tabs, words of
    // 300 leave 50 each, so 46; words of 340 leave 40, so 36; words of 420 leave 20, which is
    // taken as it is. Icons appear only in the first two cases.
    const double extra = spare >= 46 ? 46 : spare >= 36 ? 36 : std::min(spare, 24.0);
    const bool icons = extra > 24;

    std::optional<int> chosen;
    double left = bar.left();
    for (int index = 0; index < int(tabs.size()); ++index) {
        const Tab& tab = tabs[std::size_t(index)];
        const QString& text = tab.text.shown();
        const double width = measure(ui, text, {14}).width() + extra;
        const QRectF place(left, bar.top(), width, bar.height());
        left += width;
        const Response response =
            ui.interact(tab.text.source(), place,
                        {.role = QAccessible::PageTab, .label = text, .name = text, .checked = index == selected});
        if (response.clicked) chosen = index;
        const double hover = ui.animate(response.id, "hover", response.hovered);
        const QColor colour =
            index == selected ? colours.accent_text : mix(colours.text_muted, colours.text_strong, hover);
        // The icon's 16 and a gap of 6 make the 22; about a third of what is left goes before the
        // icon, so 8.4 with 46 to spare.
        const double start = place.left() + (extra - 22) * 0.35;
        if (icons) draw_icon(ui, {start - 0.5, place.center().y() - 8, 16, 16}, tab.icon, colour);
        write(ui, text, {14}, icons ? place.adjusted(start + 22 - place.left(), 0, 0, 0) : place, colour,
              Qt::AlignVCenter | (icons ? Qt::AlignLeft : Qt::AlignHCenter));
        draw_focus(ui, response, place.adjusted(4, 6, -4, -6), 4);
        if (response.hovered) ui.point_hand();
        if (index != selected) continue;
        // One id for all tabs, so the line slides from the old tab to the new one. Its position is
        // kept relative to the bar, so moving the bar doesn't set it sliding.
        const Id line = ui.id("tab line");
        const double from = ui.animate(line, "left", place.left() + 8 - bar.left(), 0.2);
        const double to = ui.animate(line, "width", width - 16, 0.2);
        draw_box(ui, {bar.left() + from, bar.bottom() - 2, to, 2}, {.fill = colours.accent, .radius = 1});
    }
    return chosen;
}

void screen(Ui& ui, std::string_view name, const Content& content) {
    struct Shown {
        std::string name;
        double since;
    };
    const double now = ui.window.now;
    // The first screen counts as shown for a second already, so it appears without fading; only a
    // change of name starts the clock.
    Shown& shown = ui.keep<Shown>("screen", {std::string(name), now - 1});
    if (shown.name != name) shown = {std::string(name), now};
    const double part = std::clamp((now - shown.since) / 0.18, 0.0, 1.0);
    if (part < 1) ui.window.repaint_after(1.0 / 60);
    const QRectF room = ui.take(ui.room().size());
    ui.over("screen", room, [&] {
        // Opacity starts at 0.35 and rises fast, then slowly: halfway through the 0.18 seconds it
        // is 0.35 + 0.65 * 0.75, about 0.84.
        ui.layer().fade(0.35 + 0.65 * (1 - (1 - part) * (1 - part)));
        ui.part(name, content);
    });
}

void brand_logo(Ui& ui, double height) {
    const Font font{height * 0.55, Weight::bold};
    const QString name = QStringLiteral("Q-Zandrel");
    // The logo is a square of `height`, followed by a gap of a quarter of it: at 40, the name
    // starts at 50.
    const QRectF place = ui.take({height * 1.25 + measure(ui, name, font).width(), height});
    draw_picture(ui.painter(), {place.topLeft(), QSizeF(height, height)}, Picture::logo);
    write(ui, name, font, place.adjusted(height * 1.25, 0, 0, 0), palette().text_strong, Qt::AlignVCenter);
    // The logo and name are only painted, so this is what tells assistive tools of them.
    ui.tell("brand", place, QAccessible::StaticText, name);
}

void about_header(Ui& ui, const Text& subtitle) {
    ui.column(0, [&] {
        ui.gap = 2;
        ui.space(2);
        brand_logo(ui);
        if (!subtitle.empty()) label(ui, subtitle, {.font = {12.5}, .colour = palette().text_muted});
    });
}

void about_mascot(Ui& ui, const Content& beside) {
    ui.row([&] {
        // Set before the column, whose width counts on it: in a row of 400, the content gets 400 -
        // 56 - 16 = 328 and the picture just fits.
        ui.gap = 16;
        ui.column(ui.width() - 56 - ui.gap, beside);
        draw_picture(ui.painter(), ui.take({56, 48}), Picture::mascot);
    });
}

}  // namespace qz::ui
