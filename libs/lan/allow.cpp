#include "lan/allow.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "base/text.h"

namespace qz::lan_allow {
namespace {

constexpr std::size_t max_entries = 64;

std::vector<std::uint8_t> bytes_of(const Address& address) {
    if (address.is_v4()) {
        const auto bytes = address.to_v4().to_bytes();
        return {bytes.begin(), bytes.end()};
    }
    const auto bytes = address.to_v6().to_bytes();
    return {bytes.begin(), bytes.end()};
}

bool all_digits(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

// Whether both agree in their first `bits` bits.
bool same_start(const std::vector<std::uint8_t>& a, const std::vector<std::uint8_t>& b, int bits) {
    for (std::size_t i = 0; i < a.size() && bits > 0; ++i, bits -= 8)
        if ((a[i] ^ b[i]) >> std::max(0, 8 - bits)) return false;
    return true;
}

}  // namespace

Address plain(const Address& address) {
    if (address.is_v6() && address.to_v6().is_v4_mapped())
        return asio::ip::make_address_v4(asio::ip::v4_mapped, address.to_v6());
    return address;
}

std::optional<Cidr> Cidr::parse(std::string_view text) {
    text = trim(text);
    const auto slash = text.find('/');
    boost::system::error_code error;
    const auto written = asio::ip::make_address(std::string(text.substr(0, slash)), error);
    if (error || (written.is_v6() && written.to_v6().scope_id())) return std::nullopt;
    const int width = written.is_v4() ? 32 : 128;
    int prefix = width;
    if (slash != text.npos) {
        const auto digits = text.substr(slash + 1);
        if (digits.empty() || digits.size() > 3 || !all_digits(digits)) return std::nullopt;
        std::from_chars(digits.data(), digits.data() + digits.size(), prefix);
        if (prefix > width) return std::nullopt;
    }
    const auto address = plain(written);
    // An IPv4 subnet in its IPv6 form: the prefix may be of either.
    if (address.is_v4() && prefix > 32) prefix -= 96;
    if (prefix < 0) return std::nullopt;
    const Cidr entry{address, prefix};
    auto host_bits = bytes_of(entry.address);
    for (int bit = 0; bit < prefix; ++bit) host_bits[bit / 8] &= std::uint8_t(~(0x80 >> bit % 8));
    if (std::ranges::any_of(host_bits, [](auto byte) { return byte != 0; })) return std::nullopt;
    return entry;
}

bool Cidr::contains(const Address& source) const {
    const auto other = plain(source);
    return other.is_v4() == address.is_v4() && same_start(bytes_of(address), bytes_of(other), prefix);
}

Result<std::vector<Cidr>> parse_lines(const std::vector<std::string>& lines) {
    std::vector<Cidr> list;
    for (const auto& line : lines) {
        const auto text = trim(line);
        if (text.empty() || text.starts_with('#')) continue;
        const auto entry = Cidr::parse(text);
        if (!entry) return fail(std::string(text));
        if (std::ranges::find(list, *entry) == list.end()) list.push_back(*entry);
    }
    if (list.size() > max_entries) return fail(fmt::format("записей больше {}", max_entries));
    return list;
}

bool allows(const std::vector<Cidr>& list, const Address& source) {
    return list.empty() || std::ranges::any_of(list, [&](const Cidr& entry) { return entry.contains(source); });
}

}  // namespace qz::lan_allow
