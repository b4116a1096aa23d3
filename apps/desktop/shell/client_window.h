// The program as its person sees it: the window, the tray icon, notifications, and the line above the screen while
// somebody is connected.
#pragma once
#include "desktop/link/window_link.h"
#include "desktop/screens/view.h"
#include "desktop/shell/notifications.h"
#include "desktop/shell/raised_installer.h"
#include "desktop/shell/session_banner.h"
#include "desktop/shell/tray.h"
#include "desktop/shell/watermark.h"
#include "desktop/shell/window_place.h"
#include "ui/window.h"

namespace qz::desktop {

// What the program's loop ends with when the installed program shall take its place.
inline constexpr int gives_way = 3;

class ClientWindow {
public:
    ClientWindow();

    void show();                              // in front of other windows, with the keyboard
    void come_back() { place_.come_back(); }  // after an update
    void quit();

private:
    void before_frame();
    void draw(ui::Ui& ui);
    void take_keys(ui::Ui& ui, bool covered);
    void hide();
    bool is_way_out() const;

    // What the person did in the last frame
    void carry_out(Done done);
    void answer(const Answer& answer);
    void copy_number();
    void install();
    void go_to(Screen screen);

    // What came from the service since then
    void announce_requests();
    void notify_of(const Request& request);
    void announce_session();
    void announce_terminal();
    void come_forward();
    void flash();                                                                      // in the task bar
    void notify(const std::string& about, const QString& title, const QString& text);  // a press shows the window
    void tell_of_chat();
    void tell_of_service();
    void follow_installer();
    void follow_updates();
    void follow_guest();
    void show_outside();
    void look_for_end();

    std::string report() const;

    ui::Window window_;
    WindowPlace place_;
    WindowLink link_;
    WindowState state_, before_;  // in this frame, and in the last one
    View view_;
    Notifications notifications_;
    Tray tray_;
    Watermark watermark_;
    SessionBanner banner_;
    RaisedInstaller installer_;

    bool was_visible_ = false;
    bool in_sight_ = false;  // in this frame: neither hidden nor minimised
    bool has_theme_ = false;
    bool panel_hidden_ = false;               // that tells of the session
    bool open_files_ = false;                 // those that came; wanted by a notification
    bool came_for_guest_ = false;             // and not for the person
    bool leaving_ = false;                    // until it is known whether there is a tray icon to come back by
    double looked_at_ = 0, end_seen_at_ = 0;  // whether, and when last, the person saw the button that ends a session
    double updates_asked_at_ = 0;
    Instant used_at_;
    std::string offered_;  // the version that the person was asked about since the window came up
};

}  // namespace qz::desktop
