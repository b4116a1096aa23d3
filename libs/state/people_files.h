// What lies in the state folder and yet belongs to people of this PC: received files, and the chats of sessions.
#pragma once
#include <string_view>

#include "platform/files.h"

namespace qz::host_steps {

inline constexpr std::string_view chat_suffix = "-chat.txt";  // of their names, in "sessions"

// In a state folder of older versions, where everybody could change what others had received, and read their chats.
void close_to_others(const platform::Path& state_dir);

// Where a single person has an account: what is the machine's and open to all becomes theirs. Older versions have
// received all of it so, and today's what comes while nobody is at the screen.
void give_to_only_person(const platform::Path& state_dir);

}  // namespace qz::host_steps
