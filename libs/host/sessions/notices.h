// Texts of the host for the people at its programs.
#pragma once
#include "host/host.h"

namespace qz::host {

// A line about what happens, shown for a moment: to all programs, to those of whoever is at the screen (who works on
// this PC is his business alone), to his Client, or to those of the specialist `user` (or `everybody`); or to the
// specialist's as news of a session.
void tell(Host& host, std::string_view text);
void tell_here(Host& host, std::string_view text);
void tell_client(Host& host, std::string_view text);
void tell_client_end(Host& host, std::string_view text);  // of something: also who has left the screen since it began
void tell_admin(Host& host, std::optional<std::uint32_t> user, std::string_view text);
void tell_about(Host& host, const About& about, std::string_view text);
void tell_guest(Seat& seat, std::string_view text);  // who works on this PC, as a line of the chat
// To those at the screen, of what a peer can bring about over and over (seats/repeats.h).
// Whether they heard it now.
bool tell_counted(Host& host, std::string_view kind, std::string_view text);
void tell_counts(Host& host);  // for a clock

// The same as a card that stays: whose it is, this PC's number, then the text.
void notify(Host& host, std::string_view text);
void notify_client(Host& host, std::string_view text);
void notify_admin(Host& host, std::optional<std::uint32_t> user, std::string_view text);
void notify_about(Host& host, const About& about, std::string_view text);
void notify_both(Host& host, const Seat& seat, std::string_view text);  // about a session, at whichever end

// For a specialist: the device key is another one than that of the PC that he knows.
inline constexpr std::string_view another_pc = "Отвечает другой ПК, чем раньше. Сверьте код, прежде чем вводить пароль";

inline constexpr std::string_view client_title = "Q-Zandrel Client", admin_title = "Q-Zandrel Admin";
std::string card(const Host& host, std::string_view title, std::string_view text);

// The reason that the control server gave; for an answer of no sense `otherwise`, or else what it said.
std::string refusal(const Result<proto::Wire>& answer, std::string_view otherwise = {});

// The news of an attempt, which also notes its session; nothing when the specialist has given it up.
void tell_attempt(Host& host, const std::shared_ptr<LocalAttempt>& attempt, const event::SeatStatus& status);

}  // namespace qz::host
