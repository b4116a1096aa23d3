// What a screen is drawn with. A screen is one function: it gets a Ui and what is known, calls widgets from the top
// down, and acts on what they return.
//
//     void number_card(Ui& ui, const State& state) {
//         ui.frame(panel_frame(), [&] {
//             heading(ui, Icon::monitor, "Номер этого ПК");
//             number_display(ui, state.number);
//             ui.row([&] {
//                 label(ui, "Продиктуйте его специалисту", note());
//                 ui.spring();
//                 if (button(ui, {.text = "Обновить", .enabled = state.linked})) ask_for_number();
//             });
//         });
//     }
//
// A frame may be drawn several times before it is shown, until everything has found its place. Input is there only the
// first time, so what a widget returned is acted on once.
#pragma once
#include <QMarginsF>
#include <QPainter>

#include "ui/text.h"
#include "ui/window.h"

namespace qz::ui {

using Content = std::function<void()>;

enum class Weight { regular = 400, medium = 500, bold = 600 };

struct Font {
    double points = 14;
    Weight weight = Weight::regular;
    bool monospaced = false;
};

struct Shadow {
    QColor colour;
    double down = 0, blur = 0;
};

struct Frame {
    QColor fill, border;
    double border_width = 1, radius = 8;
    QMarginsF margin{20, 20, 20, 20};
    Shadow shadow;
    double width = 0;      // 0: all there is
    double height = 0;     // at least
    bool narrow = false;   // only as wide as its content, `width` at most
    bool centred = false;  // in the middle of all the room there is
};

struct Scroll {
    std::string_view name;
    std::string_view about;    // begins at its top anew when this changes
    double height = 0;         // 0: all there is
    bool shrinks = false;      // is lower when its content is
    bool newest_last = false;  // stays at its end when something is added there
    QColor shade;              // what goes on above or below fades into this colour
};

// What the pointer and the keyboard do with a widget.
struct Response {
    Id id = 0;
    bool hovered = false, down = false, clicked = false, drag_started = false, focused = false;
};

class Ui {
public:
    Window& window;

    // ---- Where things go: one below the other, in a row from left to right.
    double width() const;   // left in this line
    double height() const;  // left below
    double gap = 8;         // between two things; a change ends with the row, column or frame it is made in
    void space(double points);
    void row(const Content& content);
    void spring();                                      // in a row: what follows stands at its right end
    void column(double width, const Content& content);  // in a row: things below each other; 0: as wide as they are
    QRectF frame(const Frame& frame, const Content& content);
    // Its bar stands in the margin on its right. Keys move the one that has the keyboard, else the outermost.
    void scroll(const Scroll& scroll, const Content& content);
    // `below` stands under it and is always in sight, such as buttons.
    void scroll(Scroll scroll, const Content& content, const Content& below);
    // Above everything drawn so far, also above text fields; `place` counts from this layer's corner.
    void over(std::string_view name, const QRectF& place, const Content& content);

    // ---- How they are.
    // Each row of a list, so that "Удалить" in one isn't taken for that in another.
    void part(std::string_view name, const Content& content);
    void hinted(const Text& hint, const Content& content);  // shows it while the pointer rests there
    void faded(double opacity, const Content& content);
    void first_by_tab(const Content& content);  // the answers to a question, also before they are enabled

    // A key that was pressed in this frame, outside of text fields; nobody else sees it then.
    bool take_key(int key, Qt::KeyboardModifiers modifiers = {});

    // What a screen remembers while the program runs, under the name of its part.
    template <class T>
    T& keep(std::string_view name, T first = {}) {
        return window.memory<T>(id_of(on_.scope, name), std::move(first));
    }

    // ---- For widgets; screens need nothing of this.
    QRectF take(QSizeF size);
    Id id(std::string_view name) const { return id_of(on_.scope, name); }
    Response interact(std::string_view source, const QRectF& rect, Item item);  // `source`: names it in its part
    Id tell(std::string_view source, const QRectF& rect, QAccessible::Role role, const QString& text);
    // A value on its way to `target`; asks for frames only while it moves.
    double animate(Id id, std::string_view what, double target, double seconds = 0.14);
    void point_hand() { on_.layer->cursor_ = Qt::PointingHandCursor; }
    Layer& layer() { return *on_.layer; }
    QPainter& painter() { return *on_.painter; }
    const QRectF& clip() const { return on_.clip; }
    QRectF room() const;

private:
    friend Window;
    explicit Ui(Window& window) : window(window) {}
    struct Flow {
        QRectF room;          // what is left
        bool across = false;  // a row
        double line = 0;      // height of a row
        double spring = 0;    // width of each
        int springs = 0;
        bool first = true;
        QSizeF used{0, 0};
    };
    Flow within(const Flow& flow, const Content& content);
    Id new_id(Id wanted);  // another one for each thing of a frame
    std::size_t measure(Layer::Measure& known);
    void remember(std::size_t place, const Layer::Measure& found);
    void on_layer(Layer& layer, Id scope, const Content& content);

    struct Scrolled;
    void follow_wheel(Scrolled& state, const QRectF& view);
    void follow_keys(Scrolled& state, std::size_t first_item);
    void follow_focus(Scrolled& state, const QRectF& view, std::size_t first_item);
    void scroll_bar(Scrolled& state, const QRectF& view, std::string_view name);

    struct Sheet {  // what is drawn on
        Layer* layer = nullptr;
        QPainter* painter = nullptr;
        QRectF clip;
        Id scope = 0;           // of the names
        bool scrolled = false;  // with something around it
    };
    Sheet on_;
    Flow flow_;
};

}  // namespace qz::ui
