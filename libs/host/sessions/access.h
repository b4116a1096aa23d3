// Letting peers in: by access password and second-factor code, or because the person here allowed it.
#pragma once
#include "host/host.h"

namespace qz::host {

// Host side. Passwords and codes are compared off the loop; the peer hears the verdict, and is let in with the rights
// that the owner gives to passwords.
void judge(Host& host, Seat& seat, SecretText attempt, Guest::Stage stage);  // that it is for
void let_in_by_password(Host& host, Seat& seat);                             // nothing is owed any more

// For a peer that has shown what lets it in unasked. Whom the person here has sent away has to ask nevertheless. After
// a click that may have been a specialist's own nobody has to, so that no owner locks himself out: whoever comes back
// only looks for a while, and then the next click is the person's.
void let_in(Host& host, Seat& seat, std::uint32_t rights);

// Lets the peer in, whatever it still owed, if there is a place.
void admit(Host& host, Seat& seat, std::uint32_t rights);

// Why he can't come in now, whatever he shows; nothing when he can.
std::optional<std::string_view> no_way_in(const Host& host, const Guest& guest);

// Ends the session of a guest, who reads why.
void turn_out(Seat& seat, std::string_view why);
// After a change of what the owner allows: for those who are still to give the password, and may not come in any more.
void turn_out_if(Host& host, const std::function<bool(const Seat&)>& refused);
// The person here reads of a call that was refused: by whom, and why. Whoever is refused can call over and over.
void tell_refusal(Host& host, std::string_view who, std::string_view why);

// After a change of what the owner allows: for everybody who works here.
void follow_settings(Host& host);

// Puts the question to the person here: a name, and what else there is to say about him in further lines.
void ask_person(Host& host, Seat& seat, std::string_view who);

// What the person here answered to a request. When this link to the server fails, the next one gets it.
void tell_consent(Host& host, const Seat& seat, bool allow);
Task<> pass_consents(Host& host);  // for a new link

inline constexpr auto question_stands = 75s;  // for so long the person here may answer
inline constexpr auto declined_unread = 60s;  // a refusal after that is the window's own (desktop/link/window_events.h)
inline constexpr std::string_view nobody_answered = "на том ПК не ответили вовремя";
bool pending_consent(const Seat& seat);  // the person here is still to answer
void expire_requests(Host& host);        // for a clock of 500 ms

// Viewer side. Replaces the password that waits to be sent; an empty one only removes it. One that nobody has typed for
// this session goes only to the device that had it before.
void queue_bound_access(Seat& seat, SecretText password);
// Sends it as soon as the peer can be reached, if need be through the control server. For every turn.
void flush_access_early(Host& host, Seat& seat);

// Whether the owner's rights allow the peer's action. A refusal that is told goes to the programs and the action log.
enum class Refuse { silently, aloud };
bool policy_gate(Host& host, Seat& seat, proto::policy::Action action, Refuse refuse);

// For answers that a peer waits for, be there a path or not: they go through the control server, where nothing gets
// lost. Without it they take the path. False when there is neither.
bool send_control_early(Host& host, Seat& seat, const proto::ControlMessage& message);

}  // namespace qz::host
