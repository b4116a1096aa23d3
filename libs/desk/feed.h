// This PC's desktop as a source for sessions: pictures, pointer and screens go to the peers, their input and wishes
// come back. The work is done by a helper process in the user's session and, while there is none, by a thread here.
//
// A feed belongs to the loop thread. The main feed also keeps a feed of its own (a satellite) for each screen that
// some peer watches by itself.
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <thread>
#include <vector>

#include "base/bytes.h"
#include "base/loop.h"
#include "proto/host_facts.h"
#include "proto/input.h"
#include "video/settings.h"

namespace qz {

struct FeedParts;
namespace desk {
class HelperBridge;
}

class DesktopFeed {
public:
    // `wake` is called on the loop when a picture or pointer pieces of this feed or a satellite wait to be taken.
    DesktopFeed(Loop& loop, std::function<void()> wake);
    ~DesktopFeed();
    DesktopFeed(const DesktopFeed&) = delete;

    // What goes to the peers.

    // An encoded picture, cut into video chunks, each behind its 32-bit length. While one waits here, no other is made.
    std::shared_ptr<const Bytes> take_picture();
    std::vector<Bytes> take_cursor();  // encoded pointer pieces; the newest replace those not taken
    std::vector<proto::MonitorCard> screens() const;
    bool take_screens_changed();  // whether the list changed since the last call

    // The window that the person works in, in 1/65535 of the screen.
    struct WindowFrame {
        std::uint64_t change = 0;  // counts up; 0 until a window was seen
        std::uint16_t x = 0, y = 0, width = 0, height = 0;
        bool dragging = false;
    };
    WindowFrame window_frame() const;

    bool overloaded() const;  // this PC: many of the last pictures were late
    // Whether the person's desktop gives no pictures: the peers then see an explanation in its place.
    bool hidden() const;
    bool local_input_blocked() const;      // as wished below
    bool local_input_unblockable() const;  // the desktop refuses that for good
    bool local_input_taken_back() const;   // by the person, from those who wish that now
    bool dismissed() const;                // the person wants everybody to go, who watches this or a satellite

    // What the peers want.

    void set_live(bool on);  // somebody watches
    bool live() const;
    // The pointer's shape comes again too. `newcomer`: for a viewer who has seen another feed until now.
    void request_key_frame(bool newcomer = false);
    void push_input(const proto::InputEvent& event);
    bool pick_screen(std::uint8_t index);
    std::uint8_t screen() const;  // the one that is shown
    // On the main feed only: somebody may act here. Ctrl+Alt+Del stops him then, and does nothing else.
    void set_controlled(bool on);
    void block_local_input(bool on);
    // Makes the person's screens black; `done` is told on the loop whether they are.
    void set_curtain(bool on, std::function<void(bool ok)> done);
    picture::Settings settings() const;
    void apply(const picture::Settings& settings);

    void show_logon_screen(bool allowed);  // capture it also while nobody is logged on

    // What this PC plays, on the main feed only.

    // The device to hear, empty: the default output; nothing: nobody wants to hear it.
    void listen(std::optional<std::string> device);
    std::optional<Bytes> take_sound();  // the oldest packet (screen/sound.h)
    std::optional<std::string> take_sound_error();

    // Satellites, on the main feed only.

    // What a peer watches.
    struct Choice {
        std::optional<std::uint8_t> screen;  // pinned; nothing: the one that was picked
        bool slow = false;                   // with others of a slow road, who would spoil the picture for the rest

        bool operator==(const Choice&) const = default;
    };
    DesktopFeed& satellite_for(const Choice& choice);  // made when it isn't there yet; this feed for no choice
    DesktopFeed& feed_of(const Choice& choice);        // the satellite; this feed when there is none
    // The feed that takes his input. Who gets his pictures apart because of a slow road acts with the others all the
    // same: what he types while his own feed is starting would be lost, and what he holds down just then stay so.
    DesktopFeed& hands_of(const Choice& choice);
    std::vector<DesktopFeed*> satellites();
    void keep_satellites(std::span<const Choice> chosen);  // ends all others

private:
    DesktopFeed(DesktopFeed& main, const Choice& choice);
    std::unique_ptr<desk::HelperBridge> start_helper() const;
    void tell_helper();
    void wish(std::atomic<bool>& part, bool on);

    Loop& loop_;
    std::shared_ptr<std::function<void()>> wake_;  // gone with the main feed
    std::shared_ptr<FeedParts> parts_;
    const Choice choice_;                         // of a satellite
    std::unique_ptr<desk::HelperBridge> helper_;  // null when this process does all the work
    std::jthread local_;                          // works while there is no helper
    std::vector<std::unique_ptr<DesktopFeed>> satellites_;
};

}  // namespace qz
