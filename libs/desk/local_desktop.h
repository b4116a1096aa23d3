// Serves a feed from this process: one thread applies the peers' input, captures and encodes. It rests while nobody
// watches and while a helper does the work.
#pragma once
#include <memory>
#include <thread>

#include "desk/feed_parts.h"

namespace qz::desk {

std::jthread start_local_desktop(std::shared_ptr<FeedParts> parts);

}  // namespace qz::desk
