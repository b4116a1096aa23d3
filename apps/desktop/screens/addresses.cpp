#include "desktop/screens/addresses.h"

#include <algorithm>
#include <boost/asio/ip/address_v4.hpp>

namespace qz::desktop {
namespace {

int order_of(const std::string& address) {
    boost::system::error_code error;
    const auto bits = boost::asio::ip::make_address_v4(address, error).to_uint();
    if (error) return 1;
    if (bits >> 24 == 10 || bits >> 16 == 0xc0a8 /* 192.168 */) return 0;
    return bits >> 16 == 0xa9fe /* 169.254 */ || bits >> 20 == 0xac1 /* 172.16 */ ? 2 : 1;
}

}  // namespace

std::vector<std::string> likely_first(const std::vector<std::string>& addresses) {
    std::vector<std::string> sorted;
    for (const int order : {0, 1, 2})
        std::ranges::copy_if(addresses, std::back_inserter(sorted),
                             [&](const auto& address) { return order_of(address) == order; });
    return sorted;
}

}  // namespace qz::desktop
