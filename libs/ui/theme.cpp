/*
 * Chooses between two palettes and blends colours. open_theme reads the kept choice and starts to
 * listen to the desktop; dark_mode puts both together anew at each call, so the palette turns
 * without being told. Until open_theme is called, set_theme keeps nothing on disk, and following
 * the desktop means light. The choice, its path and the listener are shared by the whole program.
 */
#include "ui/theme.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusReply>
#include <QSocketNotifier>
#include <array>
#include <cmath>

#include "base/text.h"
#include "display/theme.h"
#include "records/state_files.h"

namespace qz::ui {
namespace {

// In the order of Theme, whose values are the index here. These words are also what the file
// holds.
constexpr std::array names{"system", "light", "dark"};

// Each palette must name every colour, as one left out would be an invalid QColor. `rim` has to
// keep 3:1 against window_bg, surface, surface_sunken and control_bg in both; a test measures it.
const Palette light{
    .window_bg = {245, 247, 250},
    .surface = {255, 255, 255},
    .surface_sunken = {248, 250, 252},
    .hover_bg = {226, 232, 240},
    .border = {226, 232, 240},
    .border_strong = {203, 213, 225},
    .rim = {126, 137, 156},
    .text_strong = {18, 20, 26},
    .text_secondary = {59, 67, 87},
    .text_body = {82, 94, 125},
    .text_muted = {96, 104, 114},
    .neutral_dot = {167, 174, 187},
    .text_hint = {100, 108, 121},
    .disabled_bg = {226, 232, 240},
    .disabled_text = {100, 116, 139},
    .accent = {37, 99, 235},
    .accent_hover = {29, 78, 216},
    .accent_pressed = {29, 78, 216},
    .accent_soft = {224, 242, 254},
    .accent_text = {29, 78, 216},
    .success = {31, 120, 73},
    .success_soft = {237, 249, 242},
    .warning = {154, 91, 0},
    .warning_soft = {255, 245, 224},
    .danger = {200, 50, 43},
    .danger_hover = {180, 45, 39},
    .danger_soft = {253, 238, 236},
    .chrome_icon = {82, 94, 125},
    .chrome_icon_hover = {18, 20, 26},
    .chrome_hover_bg = {241, 245, 249},
    .control_bg = {255, 255, 255},
};

const Palette dark{
    .window_bg = {11, 13, 17},
    .surface = {17, 20, 27},
    .surface_sunken = {14, 17, 23},
    .hover_bg = {31, 37, 50},
    .border = {35, 38, 46},
    .border_strong = {58, 63, 75},
    .rim = {104, 114, 134},
    .text_strong = {241, 245, 249},
    .text_secondary = {241, 245, 249},
    .text_body = {199, 206, 218},
    .text_muted = {148, 163, 184},
    .neutral_dot = {71, 79, 94},
    .text_hint = {123, 139, 160},
    .disabled_bg = {22, 26, 34},
    .disabled_text = {95, 105, 127},
    .accent = {59, 130, 246},
    .accent_hover = {37, 99, 235},
    .accent_pressed = {29, 78, 216},
    .accent_soft = {25, 38, 61},
    .accent_text = {96, 165, 250},
    .success = {34, 197, 94},
    .success_soft = {20, 36, 27},
    .warning = {217, 160, 54},
    .warning_soft = {40, 34, 18},
    .danger = {239, 68, 68},
    .danger_hover = {220, 38, 38},
    .danger_soft = {40, 20, 23},
    .chrome_icon = {148, 163, 184},
    .chrome_icon_hover = {241, 245, 249},
    .chrome_hover_bg = {31, 37, 50},
    .control_bg = {14, 17, 23},
};

// The desktop's own choice. Its settings portal tells it; where the portal has no say, the name of the theme does.
class Desktop : public QObject {
    Q_OBJECT
public:
    // Listens first and asks second, so a change in between isn't missed. The asking doesn't wait:
    // until an answer comes, and also when it is an error, wish_ stays at no_wish and the theme's
    // name decides.
    explicit Desktop(std::function<void()> changed) : changed_(std::move(changed)) {
        const QString service = QStringLiteral("org.freedesktop.portal.Desktop");
        const QString path = QStringLiteral("/org/freedesktop/portal/desktop");
        const QString settings = QStringLiteral("org.freedesktop.portal.Settings");
        qRegisterMetaType<QDBusVariant>();  // Qt does so only with the first message
        auto bus = QDBusConnection::sessionBus();
        // SLOT finds its function by the written signature, so the types here and at `changed`
        // must stay alike.
        bus.connect(service, path, settings, QStringLiteral("SettingChanged"), this,
                    SLOT(changed(QString, QString, QDBusVariant)));
        auto ask = QDBusMessage::createMethodCall(service, path, settings, QStringLiteral("Read"));
        ask << space << key;
        // A bus that goes just now, as while somebody signs out, never answers.
        auto* answer = new QDBusPendingCallWatcher(bus.asyncCall(ask), this);
        connect(answer, &QDBusPendingCallWatcher::finished, this, [this, answer] {
            answer->deleteLater();
            const QDBusPendingReply<QDBusVariant> said = *answer;
            if (said.isValid()) take(said.value());
        });
        // Without a descriptor to watch, name_ stays empty, which counts as light.
        if (theme_.news() < 0) return;
        name_ = theme_.name();
        auto* news = new QSocketNotifier(theme_.news(), QSocketNotifier::Read, this);
        connect(news, &QSocketNotifier::activated, this, [this] {
            name_ = theme_.name();
            changed_();
        });
    }
    // A wish for light beats a theme with "dark" in its name; the name is asked only if the portal
    // has no preference.
    bool dark() const { return wish_ == no_wish ? lower_case(name_).contains("dark") : wish_ == wants_dark; }

private Q_SLOTS:
    // The signal comes for all settings of the portal, so others are passed over.
    void changed(const QString& of, const QString& name, const QDBusVariant& value) {
        if (of == space && name == key) take(value);
    }

private:
    // Takes the answer to "Read" and the value of the signal alike. What isn't a number becomes 0,
    // and so no wish. changed_ is called even if the value is the one it had.
    void take(const QDBusVariant& answer) {
        QVariant value = answer.variant();
        if (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant();  // "Read" wraps it twice
        wish_ = value.toUInt();
        changed_();
    }
    static constexpr unsigned no_wish = 0, wants_dark = 1;
    unsigned wish_ = no_wish;
    platform::DesktopTheme theme_;
    std::string name_;
    const QString space = QStringLiteral("org.freedesktop.appearance"), key = QStringLiteral("color-scheme");
    std::function<void()> changed_;
};

Theme chosen = Theme::system;
platform::Path kept_in;
// Empty until open_theme; dark_mode has to check for that.
std::unique_ptr<Desktop> desktop;

// The sRGB curve for channels from 0 to 255, straight up to 10 and a power above: 188 gives about
// 0.5, not 0.74.
double to_light(int value) { return value <= 10 ? value / 3294.6 : std::pow((value / 255.0 + 0.055) / 1.055, 2.4); }
// The way back, with the same bend; rounding could step over the ends, hence the clamp.
int from_light(double light) {
    const double value = light <= 10 / 3294.6 ? light * 3294.6 : (1.055 * std::pow(light, 1 / 2.4) - 0.055) * 255;
    return std::clamp(int(std::lround(value)), 0, 255);
}

}  // namespace

void open_theme(const platform::Path& file, std::function<void()> changed) {
    kept_in = file;
    // Set first, so that a file which is missing, can't be read or holds another word leaves it at
    // `system`. The words must match in lower case; space around them is cut off.
    chosen = Theme::system;
    if (const auto saved = platform::read_plain_file(file, 32))
        for (const Theme theme : {Theme::light, Theme::dark})
            if (trim(as_text(*saved)) == names[std::size_t(theme)]) chosen = theme;
    desktop = std::make_unique<Desktop>(std::move(changed));
}

Theme theme() { return chosen; }

void set_theme(Theme choice) {
    // Before anything that can fail, so the choice holds for this run. `changed` isn't called from
    // here: it tells of the desktop.
    chosen = choice;
    if (kept_in.empty()) return;
    if (platform::make_folders(kept_in.parent_path())) (void)secure_state::write(kept_in, names[std::size_t(choice)]);
}

bool dark_mode() { return chosen == Theme::dark || (chosen == Theme::system && desktop && desktop->dark()); }

// A reference got earlier stays with its palette when the theme turns, so ask again for each
// drawing.
const Palette& palette() { return dark_mode() ? dark : light; }

// Each colour weighs by its share and its alpha, so a transparent one adds no black: from nothing
// to (226, 232, 240), halfway is that same colour with alpha 128. A share beyond 0 or 1 gives the
// end itself.
QColor mix(const QColor& a, const QColor& b, double share) {
    if (share <= 0) return a;
    if (share >= 1) return b;
    const double alpha = a.alphaF() * (1 - share) + b.alphaF() * share;
    // Two transparent colours: the division below would be by zero.
    if (alpha <= 0) return QColor(0, 0, 0, 0);
    const auto channel = [&](int of_a, int of_b) {
        return from_light((to_light(of_a) * a.alphaF() * (1 - share) + to_light(of_b) * b.alphaF() * share) / alpha);
    };
    return QColor(channel(a.red(), b.red()), channel(a.green(), b.green()), channel(a.blue(), b.blue()),
                  int(std::lround(alpha * 255)));
}

// Multiplies the alpha that the colour has: half of one at 0.5 is 0.25.
QColor faded(QColor colour, double opacity) {
    colour.setAlphaF(float(std::clamp(colour.alphaF() * opacity, 0.0, 1.0)));
    return colour;
}

}  // namespace qz::ui

#include "theme.moc"
