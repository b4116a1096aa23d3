/*
 * Turns lines of text from a loopback connection into presses, focus changes and Qt input events
 * on the window, and answers "state" with a line of JSON. Lines wait in a queue until the window
 * calls before_frame, which takes at most one per call; run then sends keys at once, or leaves a
 * wanted name or pointer steps for this and later frames. The interface is thus redrawn between
 * steps and reacts as it would to a hand. All progress hangs on that callback, so whoever queues
 * work must also ask for a repaint.
 */
#include "ui/bridge.h"

#include <fmt/format.h>
#include <unistd.h>

#include <QApplication>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPlainTextEdit>
#include <QTcpServer>
#include <QTcpSocket>
#include <QWheelEvent>
#include <QWindow>
#include <array>
#include <deque>
#include <sstream>

#include "base/text.h"
#include "platform/files.h"
#include "platform/identity.h"
#include "platform/places.h"
#include "platform/sockets.h"
#include "ui/text.h"
#include "ui/window.h"

namespace qz::ui {
namespace {

// Bytes. It is also the read buffer's size in accept, so a line that fills it without an end can't
// grow further, and its client is dropped.
constexpr qint64 longest_line = 64 * 1024;

// Trims by UTF-16 units but cuts by bytes, so the result is a view into `name` and lives no longer
// than it. In the example the letters end at unit 9, which is byte 18. A name of signs alone gives
// an empty view.
std::string_view without_marks(std::string_view name) {  // "Отправить…" is "Отправить"
    const QString text = to_qt(name);
    qsizetype first = 0, last = text.size();
    while (first < last && !text[first].isLetterOrNumber()) ++first;
    while (last > first && !text[last - 1].isLetterOrNumber()) --last;
    const auto bytes = [&](qsizetype from, qsizetype count) {
        return std::size_t(text.mid(from, count).toUtf8().size());
    };
    return name.substr(bytes(0, first), bytes(first, last - first));
}

// Without the check for empty, a target of "…" would match any name made only of signs, such as
// "+".
bool names(std::string_view target, std::string_view name) {
    const auto bare = without_marks(target);
    return target == name || text::tr(target) == name || (!bare.empty() && bare == without_marks(name));
}

// A field that hides its input gives its name alone. Longer text is cut to 24 characters, followed
// by the full length in code points, so an emoji counts as one: "chat=Здравствуйте! Это
// "длинн…(34)". Expects item.edit to be one of the two widget kinds.
std::string shown_field(const Item& item) {
    const auto* line = qobject_cast<QLineEdit*>(item.edit);
    const auto* lines = qobject_cast<QPlainTextEdit*>(item.edit);
    const std::string name = item.name.toStdString();
    if (line && line->echoMode() != QLineEdit::Normal) return name;
    const QString text = line ? line->text() : lines->toPlainText();
    const std::string whole = text.toStdString();
    if (!longer_than(whole, 24)) return fmt::format("{}={}", name, whole);
    return fmt::format("{}={}…({})", name, first_chars(whole, 24), text.toUcs4().size());
}

constexpr std::array<std::pair<std::string_view, Qt::Key>, 9> keys{{{"Enter", Qt::Key_Return},
                                                                    {"Tab", Qt::Key_Tab},
                                                                    {"Escape", Qt::Key_Escape},
                                                                    {"Backspace", Qt::Key_Backspace},
                                                                    {"Delete", Qt::Key_Delete},
                                                                    {"ArrowLeft", Qt::Key_Left},
                                                                    {"ArrowRight", Qt::Key_Right},
                                                                    {"ArrowUp", Qt::Key_Up},
                                                                    {"ArrowDown", Qt::Key_Down}}};

// run hands each line to point, whatever its command; this list is what keeps "press" or "text"
// from moving the pointer.
constexpr std::array<std::string_view, 6> pointer_commands{"move", "click", "dclick", "mclick", "scroll", "drag"};

struct Step {  // of the pointer; one in each frame, as a hand would do it
    QEvent::Type type{};
    QPointF at{};
    Qt::MouseButton button = Qt::LeftButton;
    QPointF notches{};
};

// The way back to a client. Qt's socket is gone as soon as the client has sent its last.
using Answers = std::shared_ptr<platform::Handle>;

class Bridge : public QObject {
public:
    Bridge(Window& window, std::function<std::string()> describe)
        : QObject(&window), window_(window), describe_(std::move(describe)) {
        connect(&server_, &QTcpServer::newConnection, this, [this] { accept(*server_.nextPendingConnection()); });
    }
    bool listen(std::uint16_t port) { return server_.listen(QHostAddress::LocalHost, port); }

    // Order matters: the report is taken and due answers are sent before a new command runs, so an
    // answer shows what earlier frames led to. A command taken here gets its first try or first
    // pointer step in the same call.
    void before_frame() {
        if (clients_ > 0 || !replies_.empty()) report_ = report();
        while (!replies_.empty() && replies_.front().due <= window_.frame_number) {
            // report leaves its brace open so that "modal" can still be added at the moment of
            // sending.
            const char* end = window_.file_dialog ? ",\"modal\":true}\n" : "}\n";
            (void)platform::write_file(*replies_.front().to, as_bytes(report_ + end));
            replies_.pop_front();
        }
        const bool busy = !steps_.empty() || press_.frames || focus_.frames;
        // Other commands wait until the pointer steps are used up and a press or focus is settled,
        // else they would overwrite it or overtake it. "state" goes through even then, so its
        // answer may describe a search that is still running.
        if (!lines_.empty() && (!busy || lines_.front().asks_state())) {
            const Line line = std::move(lines_.front());
            lines_.pop_front();
            if (line.asks_state())
                replies_.push_back({line.from, window_.frame_number + 2});
            else
                run(line.text);
        }
        look_for(press_, "press");
        look_for(focus_, "focus");
        if (!steps_.empty()) {
            take(steps_.front());
            steps_.pop_front();
        }
        if (lines_.empty() && replies_.empty() && steps_.empty() && !press_.frames && !focus_.frames) return;
        window_.repaint_after(0);
    }

private:
    struct Line {
        Answers from;
        std::string text;
        bool asks_state() const { return trim(text) == "state"; }
    };
    struct Reply {
        Answers to;
        quint64 due;
    };
    struct Wanted {
        std::string name;
        // Zero means that nothing is being looked for.
        int frames = 0;  // that it still has to appear
    };

    void accept(QTcpSocket& socket) {
        // Connected before the check below, so that a refused socket is freed too. Deleting later
        // matters because abort is also called from `read`, which still uses the socket.
        connect(&socket, &QTcpSocket::disconnected, &socket, &QObject::deleteLater);
        // Any user of the machine can reach a loopback port, so a connection counts only if its
        // other end belongs to the user running this program. clients_ is raised after this, and
        // lowered only for those it counted.
        if (platform::user_at_other_end(int(socket.socketDescriptor())) != platform::own_user()) return socket.abort();
        ++clients_;
        report_ = report();
        connect(&socket, &QTcpSocket::disconnected, this, [this] { --clients_; });
        socket.setReadBufferSize(longest_line);
        const auto answers = std::make_shared<platform::Handle>(::dup(int(socket.socketDescriptor())));
        const auto read = [this, &socket, answers] {
            while (socket.canReadLine()) {
                std::string line = socket.readLine().toStdString();
                while (line.ends_with('\n') || line.ends_with('\r')) line.pop_back();
                // Names, typed text and the JSON answer all treat the line as UTF-8.
                if (!is_utf8(line)) return socket.abort();
                lines_.push_back({answers, std::move(line)});
                window_.repaint_after(0);
            }
            if (socket.bytesAvailable() >= longest_line) socket.abort();
        };
        connect(&socket, &QTcpSocket::readyRead, this, read);
        // What arrived before the signal was connected would otherwise lie unread until more came.
        read();
    }

    // Anything with a name and no edit widget is listed as a button; nameless items are left out.
    std::string report() const {  // without its last "}"
        std::string buttons, fields;
        const auto add = [](std::string& list, const std::string& text) {
            list += (list.empty() ? "" : ",") + json_text(text);
        };
        for (const Layer* layer : window_.layers())
            for (const Item& item : layer->items)
                if (item.name.isEmpty())
                    continue;
                else if (item.edit)
                    add(fields, shown_field(item));
                else
                    add(buttons, item.name.toStdString() + (item.enabled ? "" : "!off"));
        const std::string known = describe_ ? describe_() : "";
        return fmt::format("{{{}{}\"buttons\":[{}],\"fields\":[{}],\"last\":{}", known, known.empty() ? "" : ",",
                           buttons, fields, json_text(last_));
    }

    // Called each frame, it tries the named item again until an enabled one is found or the frames
    // run out: a name that no item bears is "not found" on the fifth call. A disabled match
    // doesn't end the search, since another item may bear the same name. The first enabled match
    // ends it, so only one item is pressed.
    void look_for(Wanted& wanted, std::string_view command) {
        if (!wanted.frames) return;
        bool disabled = false;
        const auto done = [&](std::string_view how) { last_ = fmt::format("{} {}: {}", command, wanted.name, how); };
        for (const Layer* layer : window_.layers())
            for (const Item& item : layer->items) {
                if (item.name.isEmpty() || bool(item.edit) != (command == "focus")) continue;
                if (!names(wanted.name, item.name.toStdString())) continue;
                if (!item.enabled) {
                    done("disabled");
                    disabled = true;
                    continue;
                }
                command == "focus" ? window_.focus(item.id) : window_.press(item.id);
                done("ok");
                wanted.frames = 0;
                return;
            }
        // While the window is still settling, a disabled match uses up no frames.
        if (disabled && window_.now < window_.settles_at) return;
        if (--wanted.frames == 0) done("not found");
    }

    void run(const std::string& line) {
        // Without a space, find gives npos; both limits then keep substr in range and leave `rest`
        // empty.
        const auto space = std::min(line.find(' '), line.size());
        const std::string_view command = std::string_view(line).substr(0, space);
        const std::string rest = line.substr(std::min(space + 1, line.size()));
        // Only the length is printed, so typed text, a password for instance, stays out of stderr.
        if (command == "text")
            fmt::print(stderr, "[ui-bridge] text <{} characters>\n", QString::fromStdString(rest).toUcs4().size());
        else
            fmt::print(stderr, "[ui-bridge] {}\n", line);

        if (command == "press") press_ = {std::string(trim(rest)), 5};
        if (command == "focus") focus_ = {std::string(trim(rest)), 5};
        if (command == "drop" && !rest.empty()) window_.drop(rest);
        // Not trimmed, unlike names: a second space after "text" is typed.
        if (command == "text") type(0, {}, QString::fromStdString(rest));
        for (const auto& [name, key] : keys)
            if (command == "key" && rest == name) type(key, {}, {});
        if (command == "ctrl" && rest == "Enter") type(Qt::Key_Return, Qt::ControlModifier, {});
        // Qt's key codes for A to Z are the codes of the capital letters, so the character serves
        // as the key.
        if (command == "ctrl" && rest.size() == 1 && std::string_view("CVAXZ").contains(rest[0]))
            type(rest[0], Qt::ControlModifier, {});

        double x = 0, y = 0, dx = 0, dy = 0;
        // Numbers that are missing stay 0.
        std::istringstream(rest) >> x >> y >> dx >> dy;
        // Positions come in device pixels and events need logical ones: at a ratio of 2, "click 40
        // 20" lands on 20, 10. The second pair stays as it is, because for "scroll" it counts
        // notches; "drag" divides it later.
        point(command, QPointF(x, y) / window_.devicePixelRatioF(), QPointF(dx, dy));
    }

    void point(std::string_view command, QPointF at, QPointF way) {
        const auto add = [&](QEvent::Type type, QPointF where, Qt::MouseButton button = Qt::LeftButton,
                             QPointF notches = {}) { steps_.push_back({type, where, button, notches}); };
        const auto click = [&](QEvent::Type press, Qt::MouseButton button) {
            add(press, at, button);
            add(QEvent::MouseButtonRelease, at, button);
        };
        if (!std::ranges::count(pointer_commands, command)) return;
        add(QEvent::MouseMove, at);
        if (command == "click" || command == "dclick") click(QEvent::MouseButtonPress, Qt::LeftButton);
        if (command == "dclick") click(QEvent::MouseButtonDblClick, Qt::LeftButton);
        if (command == "mclick") click(QEvent::MouseButtonPress, Qt::MiddleButton);
        if (command == "scroll") add(QEvent::Wheel, at, Qt::NoButton, way);
        if (command != "drag") return;
        way /= window_.devicePixelRatioF();
        add(QEvent::MouseButtonPress, at);
        // Eight moves let the target see the drag under way; for 80 logical pixels they are 10
        // apart, and the last is where the button is released. With the first move, press and
        // release, a drag takes 11 frames.
        for (int part = 1; part <= 8; ++part) add(QEvent::MouseMove, at + way * part / 8);
        add(QEvent::MouseButtonRelease, at + way);
    }

    // Real events, so that text fields get them too.
    void take(const Step& step) {
        QWindow* target = window_.windowHandle();
        if (!target) return;
        const QPointF global = window_.mapToGlobal(step.at);
        if (step.type == QEvent::Wheel) {
            // Qt counts 120 for one notch of a usual wheel, so half a notch becomes 60.
            QWheelEvent event(step.at, global, {}, (step.notches * 120).toPoint(), held_, {}, Qt::NoScrollPhase, false);
            QApplication::sendEvent(target, &event);
            return;
        }
        const bool moves = step.type == QEvent::MouseMove;
        // Qt expects the buttons as they are after the event: a press includes its own button, a
        // release no longer does. held_ lasts between steps, so the moves of a drag carry the left
        // button.
        if (!moves) held_.setFlag(step.button, step.type != QEvent::MouseButtonRelease);
        QMouseEvent event(step.type, step.at, global, moves ? Qt::NoButton : step.button, held_, {});
        QApplication::sendEvent(target, &event);
    }

    void type(int key, Qt::KeyboardModifiers modifiers, const QString& text) {
        // With no field focused, the window itself gets the keys.
        QWidget* widget = window_.focusWidget() ? window_.focusWidget() : &window_;
        for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
            QKeyEvent event(type, key, modifiers, text);
            QApplication::sendEvent(widget, &event);
        }
    }

    Window& window_;
    std::function<std::string()> describe_;
    QTcpServer server_;
    int clients_ = 0;
    std::string report_, last_;
    std::deque<Line> lines_;
    std::deque<Reply> replies_;
    std::deque<Step> steps_;
    Qt::MouseButtons held_;
    Wanted press_, focus_;
};

}  // namespace

bool qa_mode() {
    // QZ_UI_BRIDGE counts here even if it holds no port number, while open_bridge needs one it can
    // read. The arguments exist only once there is a QCoreApplication.
    return platform::variable("QZ_QA_MODE") == "1" || qEnvironmentVariableIsSet("QZ_UI_BRIDGE") ||
           QCoreApplication::arguments().contains(QStringLiteral("--qa-bridge"));
}

void open_bridge(Window& window, std::function<std::string()> describe) {
    const auto port = to_number<std::uint16_t>(platform::variable("QZ_UI_BRIDGE").value_or(""));
    if (!port) return;
    // The window is its QObject parent and owns it, so the plain pointer in the callback is not
    // freed by anyone else. If the port can't be had, it is deleted before the window learns of
    // it.
    auto* bridge = new Bridge(window, std::move(describe));
    if (!bridge->listen(*port)) return delete bridge;
    window.before_frame = [bridge] { bridge->before_frame(); };
}

// Answers are divided by line ends, so none may stay raw: "\n" is escaped, "\r" dropped, and other
// control characters become spaces. The cast matters where char is signed: the bytes of "Ж" would
// be negative and turn into spaces.
std::string json_text(std::string_view text) {
    std::string out = "\"";
    for (const char letter : text) {
        if (letter == '\n')
            out += "\\n";
        else if (letter == '"' || letter == '\\')
            (out += '\\') += letter;
        else if (letter != '\r')
            out += std::uint8_t(letter) < 0x20 ? ' ' : letter;
    }
    return out += '"';
}

}  // namespace qz::ui
