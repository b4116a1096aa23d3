// What was said in a session, kept as a text file for the user.
#pragma once
#include <deque>

#include "host/seats/chat_box.h"
#include "platform/files.h"

namespace qz::host {

// Writes a new file named after the peer and the time; a failure is logged. Lines that seem to hold a password are
// left out.
void save_chat(const platform::Path& folder, std::string_view peer, const std::deque<ChatBox::Line>& history);

}  // namespace qz::host
