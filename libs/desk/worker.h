// Does the work of one desktop feed, in the service itself or in a helper process: applies the peers' input, tells the
// pointer, captures and encodes. It rests while nobody watches, and while a helper works for the same feed.
#pragma once
#include <memory>
#include <thread>

#include "desk/feed_parts.h"

namespace qz::desk {

// Whatever the peers held down is released when it ends.
std::jthread start_worker(std::shared_ptr<FeedParts> parts);

}  // namespace qz::desk
