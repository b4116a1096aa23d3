// The clipboard helper: this program once more, in the session of the person at the PC, where a service has no
// clipboard. The service asks, the helper answers, one request at a time.
#pragma once
#include <boost/asio/ip/tcp.hpp>
#include <functional>
#include <string>

#include "platform/processes.h"
#include "transfer/clipboard/worker.h"

namespace qz::clip {

// The service's end: starts a helper when one is needed, and ends it when it isn't any more. `start` has it call back
// at the address with the pass.
using StartHelper = std::function<Result<platform::Child>(const boost::asio::ip::tcp::endpoint&, std::string_view)>;
std::unique_ptr<Access> helper_access(StartHelper start);

// The helper's end. Answers the service that listens at `address` until that closes the connection.
void helper_main(const std::string& address);

}  // namespace qz::clip
