// A question to the service that needs no conversation with it.
#pragma once
#include "base/loop.h"
#include "channel/endpoint.h"
#include "channel/replies.h"

namespace qz {

// May the update to this version be tried again, which failed? An answer comes within 4 s.
Task<update_retry::Reply> ask_update_retry(Loop& loop, Endpoint endpoint, std::string version);

}  // namespace qz
