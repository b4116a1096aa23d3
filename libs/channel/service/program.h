// The programs that are connected to the service of this PC, as the host sees them, and the ways to tell them things.
// All of this belongs to the loop thread; only the outbox is shared with the thread that writes to the program.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/product.h"
#include "channel/service/outbox.h"
#include "platform/window_identity.h"

namespace qz {

// A session that events are about. One with another PC belongs to the user here who opened it: only the specialist's
// programs of that user see and steer it. Others are nobody's, and everybody's.
struct About {
    std::string_view session;
    std::optional<std::uint32_t> user;
};

// In place of a user: an event that concerns the specialist's programs of all users.
inline constexpr std::optional<std::uint32_t> everybody;

struct Program {
    Role role;
    std::shared_ptr<Outbox> outbox;

    // Whose program it is. Nothing over TCP, or when that is no ordinary logged-on user.
    std::optional<platform::WindowIdentity> identity;
    // Files that the program names are opened with this user's rights. Over TCP it is the service's own.
    std::uint32_t user = platform::own_user();

    // Whether it speaks for this PC, as of the last second. Only then does it see who works here.
    bool at_screen = false;

    // What the program asked for.
    bool consent = false;           // an Admin program that answers requests and wants to see them
    bool watch_sessions = false;    // an Admin program that wants to see the sessions of this PC
    bool pictures_off = false;      // no pictures
    bool pictures_alt = false;      // pictures as FrameAlt
    bool pictures_regions = false;  // pictures as FrameDelta, where only parts changed
    std::string scope;              // the one session that it follows; empty: all

    std::uint64_t last_picture = 0;  // that it was shown

    // The lists that it was last sent.
    std::optional<std::vector<proto::AddressRow>> sent_requests;
    std::optional<std::vector<event::IncomingSessionInfo>> sent_sessions;

    // False when the program is gone. An event that it didn't ask for, or that is meant for the other program, counts
    // as sent.
    bool send(const PackedEvent& event);
    // What became of the command with this place in the set. Only the person's window hears of it.
    void tell_outcome(std::uint32_t command, const Result<>& outcome);
    void refuse(std::uint32_t command, std::string_view why);  // says it to either program
    bool may_see(std::optional<std::uint32_t> owner) const { return !owner || owner == user; }
    bool follows(const About& about) const { return may_see(about.user) && (scope.empty() || scope == about.session); }
    // Who is at the screen answers for this PC; so do root and the service's own user.
    bool speaks_for_this_pc() const;
};

using Programs = std::vector<std::shared_ptr<Program>>;  // in the order of their registration

// To all programs, to those of whoever is at the screen, to his Client programs alone, to those of one user, or to the
// Admin programs of one. Programs that are gone leave the list.
void fanout(Programs& programs, const PackedEvent& event);
void fanout_here(Programs& programs, const PackedEvent& event);
void fanout_client(Programs& programs, const PackedEvent& event);
void fanout_client_of(Programs& programs, std::uint32_t user, const PackedEvent& event);
void fanout_admin(Programs& programs, std::optional<std::uint32_t> user, const PackedEvent& event);
// To the Admin programs that may see the session, marked with its name; only to those that follow it.
void fanout_admin_scoped(Programs& programs, const About& about, const PackedEvent& event);
void fanout_admin_seat(Programs& programs, const About& about, const PackedEvent& event);

// Which forms of the next picture somebody wants to see.
struct PictureWants {
    bool frame = false, alt = false;
};
PictureWants wanted_pictures(const Programs& programs);
// A decoded picture of a session, in the forms that there are; each program gets the one that it prefers. The regions
// are those that changed since the session's picture before, and lie in the rows `changed`: only who has taken that one
// gets them.
struct PictureForms {
    std::optional<event::Frame> frame;
    std::optional<event::FrameAlt> alt;
    std::optional<event::FrameDelta> regions;
    std::uint64_t number = 0, before = 0;  // of the two pictures, among all sessions
    Rows changed = all_rows;
};
void fanout_picture(Programs& programs, const About& about, const PictureForms& picture);

// The first event of every program.
event::Ready ready_event(std::string number, bool password_set, Role role);

}  // namespace qz
