#include "desktop/shell/session_banner.h"

#include <fmt/format.h>

#include <QApplication>
#include <QDialog>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <algorithm>

#include "desktop/screens/main_screen.h"
#include "desktop/screens/specialist.h"
#include "desktop/shell/above_all.h"
#include "display/input.h"
#include "display/overlay.h"
#include "proto/policy.h"
#include "ui/paint.h"

namespace qz::desktop {
namespace {

constexpr int from_edge = 6, most_width = 760, arrow_side = 14;
constexpr int notifications = 460;  // at the right, where most desktops show them

// The way that a press moves the bar.
QPixmap arrow(bool up, double scale) {
    QPixmap pixmap(QSize(arrow_side, arrow_side) * scale);
    pixmap.setDevicePixelRatio(scale);
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    painter.setRenderHint(QPainter::Antialiasing);
    constexpr double half = arrow_side / 2.0;
    painter.translate(half, half);
    if (up) painter.scale(1, -1);
    ui::draw_icon(painter, {-half, -half, arrow_side, arrow_side}, ui::Icon::chevron_down, {0x9a, 0xa3, 0xb5});
    return pixmap;
}

// Dialogs of this program, and whichever window of it the person works in.
bool lies_on_ours(const QRect& place) {
    return std::ranges::any_of(QApplication::topLevelWidgets(), [&](const QWidget* window) {
        const bool in_use = window->isActiveWindow() || qobject_cast<const QDialog*>(window);
        return in_use && window->isVisible() && !window->isMinimized() && window->frameGeometry().intersects(place);
    });
}

}  // namespace

std::optional<BannerFacts> session_banner(const WindowState& state) {
    if (!state.linked || state.sessions.empty()) return std::nullopt;
    const bool controlled = state.unseen.empty() && std::ranges::any_of(state.sessions, [](const Session& session) {
                                return allows(session.rights, proto::policy::Action::control);
                            });
    BannerFacts facts{.since = state.in_session_since,
                      .input_off = state.input_off,
                      .controlled = controlled,
                      .several = state.sessions.size() > 1,
                      .open_to_forgery = state.open_to_forgery()};
    if (std::ranges::all_of(state.sessions, &Session::away))
        facts.what = text::tr("нет связи"), facts.colour = {0x8a, 0x90, 0x9c};
    else if (!state.files_on_their_way.empty() || std::ranges::all_of(state.sessions, &Session::only_brings_files))
        facts.what = text::tr("обмен файлами"), facts.colour = {0x4c, 0xc3, 0x8a};
    else if (controlled)
        facts.what = text::tr("управление"), facts.colour = {0xf0, 0xb3, 0x5c};
    else
        facts.what = text::tr(state.unseen.empty() ? "просмотр" : "не видит экран"), facts.colour = {0x38, 0xbd, 0xf8};
    const auto add = [](std::string& list, const std::string& text) { list += (list.empty() ? "" : ", ") + text; };
    for (const Session& session : state.sessions) {
        add(facts.who, specialist_line(session));
        if (const auto* code = state.code_to_compare(session.id))
            add(facts.codes, facts.several ? fmt::format("{}: {}", specialist_line(session), spaced_code(code->digits))
                                           : spaced_code(code->digits));
    }
    return facts;
}

class SessionBanner::Bar : public AboveAll {
public:
    Bar(const std::function<void()>& end, const std::function<void()>& pressed)
        : AboveAll(QStringLiteral("Q-Zandrel Session Overlay")) {
        // Whoever presses twice would hit what lies below with the second one.
        pressed_.setSingleShot(true);
        pressed_.setInterval(QApplication::doubleClickInterval());
        connect(&pressed_, &QTimer::timeout, this, pressed);
        setAttribute(Qt::WA_StyledBackground);
        setStyleSheet(QStringLiteral(
            "QWidget { background: #12141a; color: #e6eaf2 }"
            "QPushButton { background: #c8322b; color: white; border: 0; border-radius: 6px; padding: 6px 16px }"
            "QPushButton:hover { background: #a92a24 }"));
        auto* row = new QHBoxLayout(this);
        row->setContentsMargins(0, 0, 10, 0);
        row->setSpacing(14);
        edge_.setFixedWidth(5);
        row->addWidget(&edge_);
        auto* lines = new QVBoxLayout;
        lines->setContentsMargins(0, 6, 0, 7);
        lines->setSpacing(1);
        for (QLabel* line : {&what_, &who_, &code_, &help_}) {
            line->setTextFormat(Qt::PlainText);
            line->setWordWrap(true);
            line->setFont(ui::qt_font({13.5, line == &what_ ? ui::Weight::bold : ui::Weight::regular}));
            lines->addWidget(line);
        }
        row->addLayout(lines, 1);
        arrow_.setFixedSize(arrow_side, arrow_side);
        row->addWidget(&arrow_);
        setCursor(Qt::PointingHandCursor);
        end_.setFont(ui::qt_font({14, ui::Weight::bold}));
        end_.setFocusPolicy(Qt::NoFocus);
        connect(&end_, &QPushButton::clicked, this, end);
        row->addWidget(&end_);
    }

    void show(const BannerFacts& facts, const QRect& screen, bool wanted_lower) {
        renew();
        edge_.setStyleSheet(QStringLiteral("background: ") + facts.colour.name());
        what_.setText(ui::to_qt(fmt::format("{} · {} · {}", text::tr("Специалист подключён к этому ПК"), facts.what,
                                            duration_text(elapsed(facts.since)))));
        const auto code = !facts.codes.empty()    ? fmt::format("{}: {} · {}", text::tr("Код сверки"), facts.codes,
                                                                text::tr("Сверьте код со специалистом"))
                          : facts.open_to_forgery ? std::string(text::tr("Не защищено от подмены"))
                                                  : "";
        code_.setText(ui::to_qt(code));
        code_.setVisible(!code.empty());
        help_.setText(ui::Text(own_input_off).shown());
        help_.setVisible(facts.input_off);
        end_.setText(ui::Text(facts.several ? "Завершить все" : "Завершить сеанс").shown());
        static const bool heard = platform::OwnKeyboard::can_be_heard();
        const auto way_out =
            text::tr(heard ? "Ctrl+Alt+Del остановит мышь специалиста"
                           : "Мышь не слушается? Alt+Tab до Q-Zandrel Client, Tab до «Завершить», Пробел");
        const bool steered = facts.controlled && !facts.input_off;
        who_.setText(ui::to_qt(steered ? fmt::format("{} · {}", facts.who, way_out) : facts.who));
        const int width = std::min(screen.width() - 16, most_width);
        setFixedSize(width, layout()->totalHeightForWidth(width));
        const int middle = (screen.width() - width) / 2;
        const int left = std::clamp(screen.width() - width - notifications, 8, middle);
        const auto place = [&](bool lower) {
            const int top = lower ? screen.bottom() + 1 - height() - from_edge : screen.y() + from_edge;
            return QRect({screen.x() + left, top}, size());
        };
        const bool gives_way = lies_on_ours(place(wanted_lower)) && !lies_on_ours(place(!wanted_lower));
        const bool lower = wanted_lower != gives_way;
        move(place(lower).topLeft());
        arrow_.setPixmap(arrow(lower, devicePixelRatioF()));
        platform::keep_above_curtain(std::uint32_t(winId()));
        QWidget::show();
        raise();
    }

private:
    void mousePressEvent(QMouseEvent*) override { pressed_.start(); }

    QTimer pressed_;
    QWidget edge_;
    QLabel what_, who_, code_, help_, arrow_;
    QPushButton end_;
};

SessionBanner::SessionBanner(std::function<void()> end) : end_(std::move(end)) {
    connect(&clock_, &QTimer::timeout, this, [this] { tick(); });
}
SessionBanner::~SessionBanner() = default;

void SessionBanner::show(std::optional<BannerFacts> facts) {
    if (facts == facts_) return;
    facts_ = std::move(facts);
    if (facts_) {
        if (std::exchange(since_, facts_->since) != facts_->since) moved_.clear();
        tick();
    } else {
        clock_.stop();
        bars_.clear();
    }
}

int SessionBanner::takes() const { return bars_.empty() ? 0 : from_edge + bars_.front()->height(); }

// Screens and their panels come and go.
void SessionBanner::tick() {
    const auto screens = QGuiApplication::screens();
    bars_.resize(std::size_t(screens.size()));
    moved_.resize(bars_.size());
    for (std::size_t index = 0; index < bars_.size(); ++index) {
        const auto pressed = [this, index] {
            moved_[index] = !moved_[index];
            clock_.start(0);
        };
        if (!bars_[index]) bars_[index] = std::make_unique<Bar>(end_, pressed);
        bars_[index]->show(*facts_, free_area(*screens[qsizetype(index)]), at_lower_edge() != moved_[index]);
    }
    clock_.start(1000);
}

}  // namespace qz::desktop
