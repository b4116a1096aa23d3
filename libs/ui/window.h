// The window and its frames. A frame runs on its own, never inside a paint event: it takes the input that came since
// the last one, draws every layer into a picture, and Qt shows the pictures. When nothing happens, no frame runs.
#pragma once
#include <QAccessible>
#include <QElapsedTimer>
#include <QImage>
#include <QTimer>
#include <QWidget>
#include <any>
#include <atomic>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

class QLineEdit;
class QPlainTextEdit;

namespace qz::ui {

class Layer;
class Ui;
class Window;

using Id = std::size_t;  // the same for the same thing in every frame; 0 is nothing
Id id_of(Id scope, std::string_view name);

struct Event {
    enum class Kind { move, press, release, wheel, leave, key, drop };
    Kind kind{};
    Layer* layer = nullptr;  // pointer events only
    QPointF at;              // in the layer, in points
    Qt::MouseButton button = Qt::NoButton;
    double notches = 0;  // of the wheel, away from the person
    int key = 0;
    Qt::KeyboardModifiers modifiers{};
    std::string path;  // of a dropped file
};

// What a frame drew that a person, a screen reader or a test can find.
struct Item {
    Id id = 0;
    QAccessible::Role role{};
    QString label;
    QString about = {};  // what a choice sets; a screen reader says it before the label
    QString name;        // for tests; what has none can't be pressed by them
    QString hint;        // shown while the pointer rests on it
    QRectF rect;         // in the layer
    QRectF visible;      // what isn't scrolled away
    bool enabled = true;
    bool checked = false;  // ticked, switched on, selected
    bool reacts = false;   // takes the pointer
    bool first = false;    // Tab gets here before it gets to what stands above, and before it is enabled
    QWidget* edit = nullptr;

    bool takes_focus() const;
};

// A text field: Qt's own, on top of what its layer has painted.
struct Edit {
    QLineEdit* line = nullptr;  // one of the two
    QPlainTextEdit* lines = nullptr;
    quint64 last_frame = 0;
    QString agreed;          // the text at the end of the last frame
    bool submitted = false;  // since then

    QWidget* widget() const;
};

// A picture with text fields on it. Qt puts layers over one another and tells each what the pointer does there.
class Layer : public QWidget {
public:
    explicit Layer(Window& window);
    Window& window;
    QAccessible::Role role = QAccessible::Pane;
    bool modal = false;       // what lies below it can't be reached; for one frame
    std::vector<Item> items;  // of the last picture; while a frame runs, of that frame

    void introduce(QAccessible::Role as, const QString& title);  // what a screen reader says when it gets here
    void fade(double opacity);                                   // with its text fields
    const Item* at(QPointF point) const;                         // what takes the pointer there
    const Item* find(Id id) const;

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    friend Ui;
    friend Window;
    struct Measure {
        QSizeF size{0, 0};
        int springs = 0;
        bool operator==(const Measure&) const = default;
    };
    void show_new();

    QImage picture_, drawing_;
    std::vector<Item> items_before_;
    quint64 drawn_in_ = ~quint64(0);  // frame
    bool covered_ = false;            // a modal one lies above
    std::vector<Measure> measures_;   // of rows and frames, in the order in which they are drawn
    std::size_t next_measure_ = 0;
    Qt::CursorShape cursor_ = Qt::ArrowCursor;
};

class Window : public QWidget {
public:
    Window(QSizeF points, double zoom);  // the person can't resize it

    std::function<void(Ui&)> draw;       // everything, in each frame
    std::function<void()> before_frame;  // may send events to the window
    std::function<bool()> may_close = [] { return true; };

    void repaint_after(double seconds);  // while drawing: only if somebody sees it
    void wake();                         // a frame soon; from any thread
    void frame();

    void drop(const std::string& path);  // a file, as if dragged here from elsewhere
    std::vector<std::string> take_dropped_files();
    bool typing() const;                                            // a text field has the keyboard
    void press(Id id);                                              // in the next frame, as if clicked
    void focus(Id id);                                              // 0: nothing has the keyboard
    void alert(const QString& text);                                // a screen reader says it at once
    const std::vector<Layer*>& layers() const { return stacked_; }  // shown, from the bottom up
    const Item* find(Id id) const;
    // Where a person can press the button of this name now; empty when he can't.
    QRect place_of(const QString& button) const;

    const double zoom;          // pixels for a point; the desktop's own scale comes on top
    double now = 0;             // seconds; stands still within a frame
    quint64 frame_number = 0;   // completed frames
    double settles_at = 0;      // until then some buttons take no press; tests wait for them
    bool file_dialog = false;   // is open
    std::vector<Event> events;  // that nobody has taken yet in this frame
    Id hovered = 0, active = 0, focused = 0;
    Id pointed_at = 0;  // in this frame: the row that the keys have marked, in a list of what has the keyboard
    // Where a screen reader is.
    Id read() const { return pointed_at ? pointed_at : focused; }

    // What widgets remember from frame to frame; of each type something of its own.
    template <class T>
    T& memory(Id id, T first = {}) {
        auto& slot = memory_[id_of(id, typeid(T).name())];
        if (!slot.has_value()) slot = std::move(first);
        return *std::any_cast<T>(&slot);
    }
    std::unordered_map<Id, Edit> edits;

protected:
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void changeEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    bool focusNextPrevChild(bool next) override;
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    friend Layer;
    friend Ui;
    void push(Event event);
    bool choose_by_arrow(int key);
    void follow_pointer();
    void end_input();
    void show_layers();

    std::vector<Event> waiting_;
    std::unordered_map<Id, std::any> memory_;
    std::unordered_map<Id, Layer*> layers_;
    std::vector<Layer*> drawn_, stacked_;  // of this and of the last frame, from the bottom up
    std::unordered_map<Id, int> used_ids_;
    std::vector<Id> clicked_;
    Id pressed_ = 0, drag_started_ = 0, last_clicked_ = 0;
    Layer* pointer_layer_ = nullptr;
    QPointF pointer_, pressed_at_;
    bool running_ = false, drawing_ = false;
    bool settled_ = false;      // everything had the size that the frame had reckoned with
    std::vector<Item> alerts_;  // the last ones, until a screen reader has surely read them
    double alerted_at_ = 0;
    int alert_count_ = 0;
    std::atomic_flag woken_;
    QElapsedTimer clock_;
    QTimer timer_;
    double due_ = -1;
};

// Before the first window. Screen readers then find what the layers show.
void install_accessibility();
void tell_accessibility(Layer& layer, const std::vector<Item>& before);

}  // namespace qz::ui
