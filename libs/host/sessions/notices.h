// Texts of the host for the people at its programs.
#pragma once
#include "host/seats/host.h"

namespace qz::host {

// A card: whose it is, this PC's number, then the text.
std::string card(const Host& host, std::string_view title, std::string_view text);

// For the programs of the person at this PC, of the specialist, and of both.
inline constexpr std::string_view client_title = "Q-Zandrel Client", admin_title = "Q-Zandrel Admin",
                                  common_title = "Q-Zandrel";

// About this PC, to all programs; or to the specialist's.
void notify(Host& host, std::string_view text);
void notify_admin(Host& host, std::string_view text);

// The reason that the control server gave, or what it said that it should not have said.
std::string refusal(const Result<proto::Wire>& answer);

// The news of an attempt, which also notes its session; nothing when the specialist has given it up.
void tell_attempt(Host& host, const std::shared_ptr<LocalAttempt>& attempt, const event::SeatStatus& status);

}  // namespace qz::host
