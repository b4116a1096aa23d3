// Bytes, and whole numbers in them.
#pragma once
#include <array>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qz {

using Bytes = std::vector<std::uint8_t>;
using ByteView = std::span<const std::uint8_t>;
template <std::size_t N>
using ByteArray = std::array<std::uint8_t, N>;

inline ByteView as_bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}
inline std::string_view as_text(ByteView bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }
inline void append(Bytes& to, ByteView more) { to.insert(to.end(), more.begin(), more.end()); }

// Little-endian numbers; the caller has checked the size.
template <std::unsigned_integral T>
T load_le(const std::uint8_t* from) {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}
template <std::unsigned_integral T>
void store_le(std::uint8_t* to, T value) {
    std::memcpy(to, &value, sizeof value);
}
template <std::unsigned_integral T>
void append_le(Bytes& to, T value) {
    to.resize(to.size() + sizeof value);
    store_le(to.data() + to.size() - sizeof value, value);
}

std::string to_hex(ByteView bytes);  // lower case

}  // namespace qz
