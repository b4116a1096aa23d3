#include "base/address.h"

#include <charconv>

namespace qz {

std::optional<AddressPort> parse_address(std::string_view text) {
    const auto colon = text.rfind(':');
    if (colon == text.npos) return std::nullopt;
    auto host = text.substr(0, colon);
    const auto digits = text.substr(colon + 1);
    const bool brackets = host.starts_with('[') && host.ends_with(']');
    if (brackets) host = host.substr(1, host.size() - 2);
    AddressPort found;
    boost::system::error_code error;
    found.address = boost::asio::ip::make_address(host, error);
    if (error || found.address.is_v6() != brackets) return std::nullopt;
    const auto* end = digits.data() + digits.size();
    if (std::from_chars(digits.data(), end, found.port) != std::from_chars_result{end, {}}) return std::nullopt;
    return found;
}

}  // namespace qz
