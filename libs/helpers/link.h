// The connection between the service and one of its helpers (launch.h), and how both ends come by it. Messages go
// whole, each behind its length in 4 bytes (little-endian). The first one is the pass that the service gave the helper.
#pragma once
#include <boost/asio/ip/tcp.hpp>
#include <functional>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/loop.h"
#include "base/result.h"
#include "platform/processes.h"

namespace qz::helpers {

// Its tasks belong to the socket's loop, and each reads or writes alone.
class HelperLink {
public:
    explicit HelperLink(asio::ip::tcp::socket socket);

    // Nothing when the other end has gone or announces more than `longest` bytes. Lies here until the next read.
    Task<std::optional<ByteView>> read(std::size_t longest);
    Task<bool> write(ByteView message);  // false when the other end has gone
    void close();

private:
    asio::ip::tcp::socket socket_;
    Bytes incoming_;
};

// Has `start` start a helper that calls back at the address with the pass, and waits for it: at most `limit`, and while
// its process runs, which stays with the caller.
using StartHelper =
    std::function<Result<const platform::Process*>(const asio::ip::tcp::endpoint& address, std::string_view pass)>;
Task<Result<HelperLink>> call_helper(Loop& loop, StartHelper start, Clock::duration limit);

// In the helper: calls the service back at `address`, with the pass from the environment. Blocks for some seconds at
// most; nothing when this isn't a helper or the service doesn't listen.
std::optional<HelperLink> call_back(Loop& loop, const std::string& address);

}  // namespace qz::helpers
