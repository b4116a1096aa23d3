// The line that comes up at the lower right for five seconds and says how something went.
#pragma once
#include "ui/ui.h"

namespace qz::ui {

enum class StatusKind { information, success, error };

class Status {
public:
    void info(Ui& ui, const Text& text) { set(ui.window, StatusKind::information, text); }
    void success(Ui& ui, const Text& text) { set(ui.window, StatusKind::success, text); }
    void error(Ui& ui, const Text& text) { set(ui.window, StatusKind::error, text); }
    void set(Window& window, StatusKind kind, const Text& text, const Text& action = {});
    const Text& text() const { return text_; }  // the last one, also when it has gone

    // Draws it. True when the person clicked its action.
    bool draw(Ui& ui);

private:
    Text text_, action_;
    StatusKind kind_{};
    double until_ = 0;      // on the window's clock
    double remaining_ = 0;  // while the pointer rests on it
    bool hovered_ = false;
};

// How far something that comes and goes again has got: 0 to 1 each, and when it begins to go.
struct Fade {
    double in = 1, out = 1, until_out = 0;
};
std::optional<Fade> fade_progress(double start, double now, double seconds);  // nothing when it is over

}  // namespace qz::ui
