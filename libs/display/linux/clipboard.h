// What the program that reads the clipboard and the one that keeps a copy have in common.
#pragma once
#include <xcb/xfixes.h>

#include "display/linux/x11.h"

namespace qz::platform::x11 {

// A connection that hears of every copy on the display.
class CopyWatch {
public:
    CopyWatch();
    bool alive() const { return copy_event_ && link.alive(); }

    // The next event that doesn't tell of a copy; null when none waits.
    Owned<xcb_generic_event_t> next_event();
    // Counts all copies up to now, as Clipboard::change does. Other events are lost.
    std::uint32_t count();

    const Connection link;
    const xcb_atom_t clipboard;

private:
    bool by_a_person(const xcb_xfixes_selection_notify_event_t& event) const;

    std::uint8_t copy_event_ = 0;
    std::uint32_t copies_ = 0;
};

// The form in which password managers say that a copy is one of theirs.
inline constexpr auto secret_mark = "x-kde-passwordManagerHint";

// What whoever writes to the clipboard and the keeper that it starts tell each other, in this order.
enum class KeeperNews : char { ready = 'r', go = 'g', done = 'd' };

}  // namespace qz::platform::x11
