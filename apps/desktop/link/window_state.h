// What the window knows of this PC and its service. The link fills it from the service's events (window_events.h has
// the table); screens get a copy in each frame and only read it. A setting is always the service's last echo.
#pragma once
#include <algorithm>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "lan/settings.h"
#include "proto/policy.h"
#include "proto/terminal.h"

namespace qz::desktop {

// What the person reads while a specialist has switched off her mouse and keyboard.
inline constexpr auto own_input_off = "Ваши мышь и клавиатура выключены. Ctrl+Alt+Del вернёт их";

// A specialist who asks to be let in.
struct Request {
    std::string id;
    std::string name;     // as the specialist gave it; may be empty
    std::string number;   // nine digits; empty when he calls over the local network
    std::string address;  // there
    std::string invited;  // "по приглашению" and by whom; may be empty
    bool lan = false;
    Instant declined_at;         // when it is declined by itself
    Instant code_awaited_until;  // until then the answer waits for the check code
};
// Other users of his PC call from there under names of their own.
inline bool same_specialist(const Request& one, const Request& other) {
    if (one.name != other.name) return false;
    if (!one.number.empty() || !other.number.empty()) return one.number == other.number;
    return !one.address.empty() && one.address == other.address;
}

// One that nobody answered.
struct MissedRequest : Request {
    WallTime at;
};

// One who is let in.
struct Session {
    std::string id, name, number;
    std::uint32_t rights = 0;  // proto/policy.h; 0: not known yet
    bool lan = false;
    bool away = false;  // there is no road to him, not yet or not any more

    bool only_brings_files() const { return rights && !(rights & proto::policy::view); }
};

// The digits by which both people see that nobody sits between them. None: unprotected.
struct CheckCode {
    std::string digits;
    Instant shown_until;  // in a session, when the person didn't read it with the question
};

struct ChatLine {
    std::string session, sender;  // no sender: written here
    bool own = false;
    std::string text;
    std::optional<WallTime> at;  // nothing: it was written before this window heard of it
    std::uint64_t number = 0;    // stays the same while it is known
};

struct UpdateOffer {
    std::optional<std::string> version;  // offered
    std::optional<std::string> note;
    std::uint64_t size = 0;
    std::uint8_t state = 0, progress = 0;  // as in event::UpdateNotice
    bool may_retry = false;                // after a failure
};

struct TerminalQuestion {
    std::string session;
    proto::terminal::Id request{};
    Instant expires_at{};

    bool operator==(const TerminalQuestion&) const = default;
};

// What became of something that the window has asked the service for.
enum class Outcome : std::uint8_t {
    waits,
    done,
    refused,  // and the service has said why
    lost,     // the service was gone before it answered; the window knows the present value again
};
struct Wish {
    static constexpr std::size_t next = -1;  // the number of one that leaves after this frame
    std::uint32_t command;                   // its place in the set
    Outcome outcome = Outcome::waits;
};

// Something that the service said, for the status line.
struct Said {
    std::uint64_t count = 0;  // grows with each
    std::string text;
    bool problem = false;
    bool file_came = false;  // its text names it and who sent it
};

struct WindowState {
    // The service
    bool linked = false;  // it has accepted this window
    std::string link_text = "Подключение к службе…";
    std::string number;   // of this PC
    std::string why_new;  // why the number has changed; empty: it hasn't
    bool password_set = false, server_online = true;
    std::vector<Wish> wishes;  // since the window has been there
    Said said;

    // People
    std::vector<Request> requests;                 // the oldest first
    std::deque<MissedRequest> missed;              // until somebody uses the window; the newest last
    std::vector<Session> sessions;                 // a session runs while there is one
    Instant in_session_since;                      // the first of them
    std::map<std::string, CheckCode> check_codes;  // by session
    std::optional<TerminalQuestion> terminal;
    std::optional<std::string> path;  // how the last session is connected
    std::optional<Instant> idle_since;
    bool recorded = false, input_off = false;
    std::string unseen;          // why the specialist sees no screen; empty: he does
    bool session_ended = false;  // the last one, and the person hasn't hidden that yet
    std::deque<ChatLine> chat;   // of the sessions that run, the oldest first
    std::uint32_t unread = 0;    // by others
    std::vector<std::string> files_on_their_way;

    std::optional<UpdateOffer> update;

    // Settings
    std::uint8_t access_mode = 0;        // command::SetAccessMode
    std::uint32_t password_rights = 15;  // command::SetPasswordRights
    std::vector<std::string> allowed_devices;
    std::string refused_device;  // the fingerprint of the last one that was not among them
    std::uint8_t idle_minutes = 15;
    bool lock_on_end = false;
    bool files_receive = true;
    std::uint8_t file_direction = 0, clipboard = 2;  // command::SetFilePolicy
    std::optional<std::uint64_t> file_limit;         // bytes
    std::uint8_t tunnel_policy = 0;                  // command::SetTunnelPolicy
    std::string sound_device;                        // empty: the usual one
    std::optional<bool> auto_update;                 // nothing: not known yet
    std::optional<std::string> auto_update_problem;  // why it could not be kept
    bool lan_only = false, lan_discovery = true, lan_direct = true;
    std::uint16_t lan_port = lan::default_port;  // the setting
    std::vector<std::string> lan_allow;
    std::vector<std::string> lan_addresses;            // of this PC
    std::uint16_t listening_port = lan::default_port;  // the one in use
    bool listening = false;

    // Of the wish with this number; nothing without one.
    std::optional<Outcome> outcome(std::size_t wish) const {
        if (!wish) return std::nullopt;
        return wish <= wishes.size() ? wishes[wish - 1].outcome : Outcome::waits;
    }
    bool waits_for(std::size_t wish) const { return outcome(wish) == Outcome::waits; }

    // Some servers have the keys agreed only once a specialist is let in.
    bool can_let_in(const Request& request) const {
        return check_codes.contains(request.id) || Clock::now() >= request.code_awaited_until;
    }
    // Somebody may sit between this PC and one of them.
    bool open_to_forgery() const {
        return std::ranges::any_of(sessions, [&](const Session& session) {
            const auto code = check_codes.find(session.id);
            return code == check_codes.end() || code->second.digits.empty();
        });
    }
    // That the person hasn't seen yet; nothing when there is none.
    const CheckCode* code_to_compare(const std::string& session) const {
        const auto code = check_codes.find(session);
        const bool is_new =
            code != check_codes.end() && !code->second.digits.empty() && Clock::now() < code->second.shown_until;
        return is_new ? &code->second : nullptr;
    }
};

}  // namespace qz::desktop
