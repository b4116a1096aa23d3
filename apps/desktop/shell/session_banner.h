// A bar above everything on the screen while specialists work here and the window's button that ends it can't be seen
// or pressed: who it is, what they may do, for how long, and a button that ends it too. A press beside that moves the
// bar to the other edge of its screen, as it lies on what the person may need.
#pragma once
#include <QColor>
#include <QTimer>
#include <functional>
#include <memory>
#include <vector>

#include "desktop/link/window_state.h"

namespace qz::desktop {

struct BannerFacts {
    std::string who, what;
    Instant since;
    bool input_off = false;   // of the person here
    bool controlled = false;  // by a specialist's mouse
    bool several = false;     // specialists
    bool open_to_forgery = false;
    std::string codes;  // to compare now
    QColor colour;

    bool operator==(const BannerFacts&) const = default;
};
std::optional<BannerFacts> session_banner(const WindowState& state);

class SessionBanner : public QObject {
public:
    explicit SessionBanner(std::function<void()> end);
    ~SessionBanner() override;
    void show(std::optional<BannerFacts> facts);  // nothing: it goes
    int takes() const;                            // of the height of a screen

private:
    void tick();

    class Bar;
    const std::function<void()> end_;
    std::optional<BannerFacts> facts_;
    std::vector<std::unique_ptr<Bar>> bars_;  // one for each screen
    std::vector<bool> moved_;                 // by the person, in the session that runs
    Instant since_;                           // when that session began
    QTimer clock_;
};

}  // namespace qz::desktop
