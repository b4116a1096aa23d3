// Lets a helper in the user's session work for a feed of this service: starts it, passes on what the feed wants, and
// takes what comes back. A helper that ends is replaced, at once and then after growing pauses; one whose session has
// left the PC's own screen makes room for the next.
#pragma once
#include <functional>
#include <memory>

#include "desk/feed_parts.h"

namespace qz::desk {

class HelperBridge {
public:
    HelperBridge(Loop& loop, std::shared_ptr<FeedParts> parts);
    ~HelperBridge();
    HelperBridge(const HelperBridge&) = delete;

    void pass_on();  // the feed's wishes changed, or input waits
    // For a connected helper; `answer` is called when it is done, or can't be done any more.
    void set_curtain(bool on, std::function<void(bool done)> answer);

private:
    struct Link;
    std::shared_ptr<Link> link_;
};

}  // namespace qz::desk
