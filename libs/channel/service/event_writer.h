// Writes a program's outbox to its connection, on a thread of its own: a slow program or a picture of several
// megabytes never holds up the host.
#pragma once
#include <thread>

#include "channel/frame_stream.h"
#include "channel/service/outbox.h"

namespace qz {

class EventWriter {
public:
    EventWriter(Stream& stream, std::shared_ptr<Outbox> outbox);
    // Ends the connection and whatever is being written.
    ~EventWriter();

private:
    Stream stream_;  // the same connection: two threads can't share the object
    std::shared_ptr<Outbox> outbox_;
    std::jthread thread_;
};

}  // namespace qz
